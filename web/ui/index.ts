/** Loads the styles and fills the namespace `UI` from its parts. */
import "./style/index.css";
import "./first-input";
import "./icons";
import "./page-gestures";
import "./page-size";
import "./theme";
import { type ToolkitApi, UI } from "./api";
import { collapse } from "./collapse";
import { dialogs } from "./dialog";
import { form } from "./fields/form";
import { menus } from "./menu";
import { toasts } from "./toast";

const toolkit: ToolkitApi = { ...toasts, ...dialogs, ...menus, ...form, collapse };
Object.assign(UI, toolkit);
