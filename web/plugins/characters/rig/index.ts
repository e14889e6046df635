import "./refs";
import { App } from "../../../core/app";
import { CharRig, type CharRigApi } from "../rig-api";
import { naming } from "./names";
import { vocabulary } from "./parts";

App.registerMenu({ id: "character", label: "Nhân vật", order: 46 });

const members: Partial<CharRigApi> = { ...vocabulary, ...naming };
Object.assign(CharRig, members);
