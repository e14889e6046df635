import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Viewer } from "../../../../panels/viewer/api";
import { isPicked, pick } from "../../../../shell/commands/targets";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { attachedTo } from "../figure/active";
import { isBend } from "../figure/carry";
import { chosenBones, chosenSkel } from "../figure/find";
import { BONE_BY_ID } from "../figure/tables";

/** Returns what the current tool draws; null if it draws nothing. */
export function toolKind(): "shape" | "drawing" | null {
  const tool = App.getTool();
  if (tool?.group === "mask") return "shape";
  return tool?.group === "draw" && tool.id !== "eyedropper" ? "drawing" : null;
}

let syncing = false;

/**
 * True while the program itself selects the layer for the next stroke (`syncDrawTarget`). Otherwise, changes of the
 * selection come from the user.
 */
export const isSyncing = (): boolean => syncing;

/**
 * Whether the user's next stroke can be added to the layer. The selected bone must move the layer: `bone.s` is the id
 * of the skeleton to which the layer is attached, and `bone.b` that of the bone.
 */
function takesDrawing(layer: Layer, kind: string, skeleton: Layer): boolean {
  const { bone, type, locked, visible } = layer;
  const isOnSelectedBone = attachedTo(skeleton)(layer) && !isBend(bone) && bone?.b === Skeleton.sel.bones[0];
  return isOnSelectedBone && type === kind && !locked && visible && Renderer.isActive(layer, App.state.time);
}

/**
 * Selects the layer that is attached to the selected bone, so that the next stroke is added to it. Without such a
 * layer, the stroke creates one.
 */
export function syncDrawTarget(): void {
  const kind = toolKind();
  const skeleton = chosenSkel();
  if (!kind || !skeleton || !Skeleton.sel.bones.length) return;
  const target = App.project.layers.find((layer) => takesDrawing(layer, kind, skeleton));
  // Keyboard shortcuts, such as Delete, act on what the user has selected last. If that was the bones, shortcuts must
  // still act on the bones after the layer is selected here.
  const meansBones = isPicked("bones");
  syncing = true;
  try {
    App.setSelection(target ? [target.id] : []);
    if (meansBones) pick("bones");
  } finally {
    syncing = false;
  }
}

export const selecting = {
  setBones(skeleton, bones, { keepLayers } = {}) {
    if (bones.length) pick("bones");
    Skeleton.sel = { s: skeleton?.id ?? null, bones: bones.filter((id) => BONE_BY_ID[id]) };
    App.emit("skeleton:sel", Skeleton.sel);
    if (!keepLayers) syncDrawTarget();
    Viewer.drawOverlay();
    Skeleton.refreshHud();
  },
} satisfies Partial<SkeletonApi>;

export const clearBones = (): void => Skeleton.setBones(null, [], { keepLayers: true });

/** Adds a bone to the selection or removes it. Bones of other skeletons are deselected. */
export function toggleBone(skeleton: Layer, bone: string): void {
  const chosen = chosenBones(skeleton);
  const next = chosen.includes(bone) ? chosen.filter((id) => id !== bone) : [...chosen, bone];
  Skeleton.setBones(skeleton, next);
}
