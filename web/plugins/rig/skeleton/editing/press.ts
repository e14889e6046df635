import { App } from "../../../../core/app";
import type { PressOwner, ToolEvent } from "../../../../core/defs";
import { distance, type Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { presses } from "../../../../core/registry";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "../binding/groups";
import { chosenBones, chosenSkel } from "../figure/find";
import { BY } from "../figure/tables";
import { guideOn } from "../guide/places";
import { drawDrag, jointDrag } from "./joints";
import { clearBones, toggleBone } from "./selection";
import { turnDrag } from "./turn";
import { moveDrag, scaleDrag } from "./whole";

/** A press on a joint dot this near its middle takes the joint, also inside the move handle. */
const DOT_HIT = 5.5;
const BOX_REACH = 8;
/** With Ctrl only a press right on a bone is about the bone; else it is about the picture under it. */
const EXACT = 3;
const AGAIN = { px: 5, ms: 4000 };

/** Nothing to follow: the press has done its work. */
const DONE: PressOwner = {};

/** Repeated clicks on a spot where bones lie over each other step through them. */
let series: { s: string; place: Pair; ids: string[]; index: number; time: number } | null = null;

function pick(s: Layer, ids: string[], { sx, sy }: ToolEvent): string {
  const time = util.inputTime();
  const again =
    series?.s === s.id &&
    distance(series.place, [sx, sy]) < AGAIN.px &&
    time - series.time < AGAIN.ms &&
    series.ids.join() === ids.join();
  if (!again) series = { s: s.id, place: [sx, sy], ids, index: 0, time };
  else Object.assign(series!, { index: (series!.index + 1) % ids.length, time });
  return ids[series!.index]!;
}

function boxHandleAt(s: Layer, { sx, sy, viewer }: ToolEvent) {
  if (!Skeleton.editJoints) return undefined;
  return Skeleton.boxHandles(s, viewer)?.h.find(({ x, y }) => Math.hypot(x - sx, y - sy) <= BOX_REACH);
}

/** While joints are edited, the move handle gives way to the joints whose dots lie right under the pointer. */
function handleWins(s: Layer, { sx, sy, viewer }: ToolEvent): boolean {
  const joint = Skeleton.jointAt(s, viewer, sx, sy, DOT_HIT);
  return Skeleton.handleHit(s, viewer, sx, sy) && (!joint || joint === Skeleton.rigRoot(s));
}

const layerAt = ({ x, y }: ToolEvent): Layer | null => Renderer.hitTest(x, y, App.state.time);

function pressBone(s: Layer, id: string, event: ToolEvent): PressOwner {
  if (event.ctrl || event.shift) {
    toggleBone(s, id);
    return DONE;
  }
  const chosen = chosenBones(s);
  const many = chosen.length > 1 && chosen.includes(id);
  if (!many) Skeleton.setBones(s, [id]);
  return turnDrag(event, s, BY[id]!, many ? chosen : [id]);
}

function pressFigure(s: Layer, event: ToolEvent): PressOwner | null {
  const { sx, sy, viewer, ctrl } = event;
  const { editJoints, drawMode, drawTarget } = Skeleton;
  if (drawMode && drawTarget) return drawDrag(event, s, BY[drawTarget]!);
  if (boxHandleAt(s, event)) return scaleDrag(event, s);
  if (editJoints && handleWins(s, event)) return moveDrag(event, s);
  const joint = Skeleton.jointAt(s, viewer, sx, sy);
  if (editJoints && joint) return jointDrag(s, joint);
  if (joint === "pelvis" && !ctrl) {
    Skeleton.setBones(s, ["hips"], { keepLayers: true });
    return moveDrag(event, s);
  }
  const picture = ctrl && Skeleton.sel.bones.length && layerAt(event);
  const bones = Skeleton.bonesAt(s, viewer, sx, sy, picture ? EXACT : undefined);
  if (bones.length) return pressBone(s, pick(s, bones, event), event);
  return !ctrl && Skeleton.handleHit(s, viewer, sx, sy) ? moveDrag(event, s) : null;
}

/** The group under the pointer, of a layer that has several. */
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
    return DONE;
  }
  if (Skeleton.sel.bones.length && !event.ctrl && !event.shift) clearBones();
  return null;
}

const boxCursor = (u: number, w: number): string => {
  if (u === 0.5) return "ns-resize";
  if (w === 0.5) return "ew-resize";
  return u === w ? "nwse-resize" : "nesw-resize";
};

function cursorOver(s: Layer, event: ToolEvent): string | null {
  const { sx, sy, viewer } = event;
  const handle = boxHandleAt(s, event);
  if (handle) return boxCursor(handle.u, handle.w);
  const joint = Skeleton.jointAt(s, viewer, sx, sy);
  const over = joint ?? Skeleton.bonesAt(s, viewer, sx, sy)[0];
  if (Skeleton.editJoints) return handleWins(s, event) ? "move" : over ? "crosshair" : null;
  const moves = joint === "pelvis" || !over;
  if (moves && Skeleton.handleHit(s, viewer, sx, sy)) return "move";
  return over ? "grab" : null;
}

presses.add({
  id: "skeleton",
  order: 20,
  tools: ["select"],

  press(event) {
    if (event.button !== 0) return null;
    const s = Skeleton.activeSkel();
    return (guideOn(s) && pressFigure(s, event)) || pressPicture(event);
  },

  hover(event) {
    const s = Skeleton.activeSkel();
    if (!guideOn(s) || App.Masks?.edit.dragging()) return false;
    const drawing = Skeleton.drawMode && Skeleton.drawTarget;
    const cursor = drawing ? "crosshair" : cursorOver(s, event);
    if (cursor) event.viewer.setCursor(cursor);
    return Boolean(cursor);
  },
});
