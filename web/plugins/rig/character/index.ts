import "./refs";
import { App } from "../../../core/app";

App.registerMenu({ id: "character", label: "Nhân vật", order: 46 });
