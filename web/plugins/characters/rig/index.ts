/*
 * Registers the character menu and copies the members of `vocabulary` and `naming` into the
 * `CharRig` object that `App` shares.
 */
import { menus } from "../../../core/registry";
import "./refs";
import { CharRig, type CharRigApi } from "../rig-api";
import { naming } from "./names";
import { vocabulary } from "./parts";

menus.add({ id: "character", label: "Nhân vật", order: 46 });

const members: Partial<CharRigApi> = { ...vocabulary, ...naming };
Object.assign(CharRig, members);
