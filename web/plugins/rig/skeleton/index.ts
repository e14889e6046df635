/** Virtual skeletons: figures in the viewer whose bones move the pictures that are attached to them. */
import { plugins } from "../../../core/registry";
import "./refs";
import { Skeleton, type SkeletonApi, type SkeletonStart } from "../skeleton-api";
import "./binding/companions";
import "./binding/drawn";
import { groupBindings, groupMatrixOnBone } from "./binding/groups";
import { layerBindings } from "./binding/layers";
import "./binding/open-frame";
import { stacking } from "./binding/order";
import { rebasing } from "./binding/rebase";
import { byName } from "./commands/by-name";
import { creating } from "./commands/create";
import { keying } from "./commands/keys";
import { modes } from "./commands/modes";
import { naming } from "./commands/names";
import "./commands/register";
import { attaching } from "./editing/attach";
import { drawing } from "./editing/joints";
import "./editing/press";
import { selecting } from "./editing/selection";
import { scaling } from "./editing/whole";
import { choosing } from "./figure/active";
import { isSkel } from "./figure/find";
import { figure } from "./figure/joints";
import "./figure/layer-type";
import { posing } from "./figure/pose";
import "./figure/property";
import { rooting } from "./figure/root";
import { tables } from "./figure/tables";
import "./figure/upgrade";
import "./follow";
import { places } from "./guide/places";
import "./guide/taker";
import { proxying } from "./as-character/proxy";
import { hud } from "./panel";

/**
 * The type makes the compiler check that the parts together supply the whole API except what
 * `SkeletonStart` covers. If two parts had a member of the same name, the later one would win.
 */
const members: Omit<SkeletonApi, SkeletonStart> = {
  ...tables,
  ...figure,
  ...posing,
  ...rooting,
  ...choosing,
  isSkeleton: isSkel,
  ...layerBindings,
  ...groupBindings,
  ...rebasing,
  ...stacking,
  ...selecting,
  ...scaling,
  ...drawing,
  ...attaching,
  ...places,
  ...creating,
  ...naming,
  ...byName,
  ...keying,
  ...modes,
  ...proxying,
  ...hud,
};
// Fills the existing object instead of replacing it, because the other modules have already
// imported it and call each other's functions through it. This must happen before `init` runs,
// which needs `refreshHud`.
Object.assign(Skeleton, members);

plugins.add({
  id: "skeleton",
  name: "Bộ xương ảo — v1.17.23",
  description:
    "Bộ xương người 3 hướng (chính diện / 3/4 / nghiêng): chọn xương rồi vẽ = tự gắn; Ctrl+bấm lớp / hình = gắn cứng; ≥ 2 xương = gắn uốn (puppet) hoặc khớp cứng ⟂ (chuột phải). Chỉ hiện khi dựng.",
  init(app) {
    // Lets the shape code ask for the matrix that a bone gives to a group. Without the shape
    // plugin there is nothing to hook into.
    if (app.Shape) app.Shape.groupHook = groupMatrixOnBone;
    // Builds the panel at once, without the delay of `refreshSoon`. If the viewer has no stage
    // yet, this does nothing.
    Skeleton.refreshHud();
  },
});
