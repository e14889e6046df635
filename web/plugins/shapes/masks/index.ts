import { plugins } from "../../../core/registry";
import * as G from "../../../model/path/bezier";
import { Masks, type MasksApi } from "../masks-api";
import { deleteSelectedVerts } from "./edit/delete";
import { holdsVertex, isDragging, pressPath } from "./edit/press";
import { edited } from "./edited";
import { list } from "./list";
import { penDrawing } from "./tools/pen";
import "./accessor";
import "./attributes";
import "./stage";
import "./upgrade";
import "./painting";
import "./tools/box";
import "./overlay";
import "./section";
import "./commands";

const members: MasksApi = {
  G,
  COLORS: ["#ffd45c", "#5cd0ff", "#ff7ab8", "#8aff6b", "#ffa14d", "#b49bff"],
  ...list,
  ...edited,
  edit: { press: pressPath, holds: holdsVertex, dragging: isDragging },
  deleteSelectedVerts,
  penDrawing,
};
Object.assign(Masks, members);

plugins.add({
  id: "masks",
  name: "Mặt nạ (Masks) + Bút",
  description: "Mặt nạ cho mọi lớp: Cộng/Trừ/Giao, Đảo, Làm mờ viền, Mở rộng, keyframe đường dẫn.",
});
