import { App } from "../../../../core/app";
import type { PressOwner, ToolEvent } from "../../../../core/defs";
import { distance, type Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { presses } from "../../../../core/registry";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { pick } from "../../../../shell/commands/targets";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { chosenBones, chosenSkel } from "../figure/find";
import { BONE_BY_ID } from "../figure/tables";
import { isGuideVisible } from "../guide/places";
import { drawDrag, jointDrag } from "./joints";
import { clearBones, toggleBone } from "./selection";
import { turnDrag } from "./turn";
import { moveDrag, scaleDrag } from "./whole";

/**
 * Distance in pixels within which a press hits a joint, even if the joint lies inside the handle that moves the whole
 * skeleton.
 */
const JOINT_HIT_PX = 5.5;
const BOX_HANDLE_HIT_PX = 8;
/**
 * If the user clicks with Ctrl at most this many pixels from a bone, the bone is selected. Farther away, the picture
 * under the pointer is attached to the selected bone.
 */
const CTRL_BONE_HIT_PX = 3;
const REPEATED_CLICK = { px: 5, ms: 4000 };

/** Returned for a press that is handled completely and starts no drag. */
const HANDLED: PressOwner = {};

/**
 * State of repeated clicks on the same point. Each click selects the next of the bones that overlap there (`ids`).
 */
let clickSeries: {
  skeletonId: string;
  place: Pair;
  ids: string[];
  index: number;
  time: number;
} | null = null;

function boneOfClick(skeleton: Layer, ids: string[], { sx, sy }: ToolEvent): string {
  const time = util.inputTime();
  const again =
    clickSeries?.skeletonId === skeleton.id &&
    distance(clickSeries.place, [sx, sy]) < REPEATED_CLICK.px &&
    time - clickSeries.time < REPEATED_CLICK.ms &&
    clickSeries.ids.join() === ids.join();
  if (!again) clickSeries = { skeletonId: skeleton.id, place: [sx, sy], ids, index: 0, time };
  else Object.assign(clickSeries!, { index: (clickSeries!.index + 1) % ids.length, time });
  return ids[clickSeries!.index]!;
}

function boxHandleAt(skeleton: Layer, { sx, sy, viewer }: ToolEvent) {
  if (!Skeleton.editJoints) return undefined;
  return Skeleton.boxHandles(skeleton, viewer)?.h.find(
    ({ x, y }) => Math.hypot(x - sx, y - sy) <= BOX_HANDLE_HIT_PX,
  );
}

/**
 * Whether a press hits the handle that moves the whole skeleton. The handle lies on the root joint. If another joint
 * is near the pointer too, the press belongs to that joint.
 */
function hitsMoveHandle(skeleton: Layer, { sx, sy, viewer }: ToolEvent): boolean {
  const joint = Skeleton.jointAt(skeleton, viewer, sx, sy, JOINT_HIT_PX);
  return Skeleton.handleHit(skeleton, viewer, sx, sy) && (!joint || joint === Skeleton.rigRoot(skeleton));
}

const layerAt = ({ x, y }: ToolEvent): Layer | null => Renderer.hitTest(x, y, App.state.time);

function pressBone(skeleton: Layer, id: string, event: ToolEvent): PressOwner {
  if (event.ctrl || event.shift) {
    toggleBone(skeleton, id);
    return HANDLED;
  }
  const chosen = chosenBones(skeleton);
  const many = chosen.length > 1 && chosen.includes(id);
  if (many) pick("bones");
  else Skeleton.setBones(skeleton, [id]);
  return turnDrag(event, skeleton, BONE_BY_ID[id]!, many ? chosen : [id]);
}

function pressFigure(skeleton: Layer, event: ToolEvent): PressOwner | null {
  const { sx, sy, viewer, ctrl } = event;
  const { editJoints, drawMode, drawTarget } = Skeleton;
  if (drawMode && drawTarget) return drawDrag(event, skeleton, BONE_BY_ID[drawTarget]!);
  if (boxHandleAt(skeleton, event)) return scaleDrag(event, skeleton);
  if (editJoints && hitsMoveHandle(skeleton, event)) return moveDrag(event, skeleton);
  const joint = Skeleton.jointAt(skeleton, viewer, sx, sy);
  if (editJoints && joint) return jointDrag(skeleton, joint);
  if (joint === "pelvis" && !ctrl) {
    Skeleton.setBones(skeleton, ["hips"], { keepLayers: true });
    return moveDrag(event, skeleton);
  }
  const picture = ctrl && Skeleton.sel.bones.length && layerAt(event);
  const bones = Skeleton.bonesAt(skeleton, viewer, sx, sy, picture ? CTRL_BONE_HIT_PX : undefined);
  if (bones.length) return pressBone(skeleton, boneOfClick(skeleton, bones, event), event);
  return !ctrl && Skeleton.handleHit(skeleton, viewer, sx, sy) ? moveDrag(event, skeleton) : null;
}

/** Returns the id of the group under the pointer; null if the layer has only one group. */
function groupAt(layer: Layer, { x, y }: ToolEvent): string | null {
  if (groupsOf(layer).length < 2) return null;
  const local = Renderer.toLocal(layer, App.state.time, x, y);
  return App.Shape?.hitGroup(layer, App.state.time, local.x, local.y) ?? null;
}

function pressPicture(event: ToolEvent): PressOwner | null {
  const chosen = chosenSkel();
  if (event.ctrl && chosen && Skeleton.sel.bones.length) {
    const layer = layerAt(event);
    if (layer) Skeleton.attachSelectedTo(layer, chosen, groupAt(layer, event));
    return HANDLED;
  }
  if (Skeleton.sel.bones.length && !event.ctrl && !event.shift) clearBones();
  return null;
}

const boxCursor = (u: number, w: number): string => {
  if (u === 0.5) return "ns-resize";
  if (w === 0.5) return "ew-resize";
  return u === w ? "nwse-resize" : "nesw-resize";
};

function cursorOver(skeleton: Layer, event: ToolEvent): string | null {
  const { sx, sy, viewer } = event;
  const handle = boxHandleAt(skeleton, event);
  if (handle) return boxCursor(handle.u, handle.w);
  const joint = Skeleton.jointAt(skeleton, viewer, sx, sy);
  const over = joint ?? Skeleton.bonesAt(skeleton, viewer, sx, sy)[0];
  if (Skeleton.editJoints) return hitsMoveHandle(skeleton, event) ? "move" : over ? "crosshair" : null;
  const moves = joint === "pelvis" || !over;
  if (moves && Skeleton.handleHit(skeleton, viewer, sx, sy)) return "move";
  return over ? "grab" : null;
}

presses.add({
  id: "skeleton",
  order: 20,
  tools: ["select"],

  press(event) {
    if (event.button !== 0) return null;
    const skeleton = Skeleton.activeSkel();
    return (isGuideVisible(skeleton) && pressFigure(skeleton, event)) || pressPicture(event);
  },

  hover(event) {
    const skeleton = Skeleton.activeSkel();
    if (!isGuideVisible(skeleton) || App.Masks?.edit.dragging()) return false;
    const drawing = Skeleton.drawMode && Skeleton.drawTarget;
    const cursor = drawing ? "crosshair" : cursorOver(skeleton, event);
    if (cursor) event.viewer.setCursor(cursor);
    return Boolean(cursor);
  },
});
