import { App } from "../../../core/app";
import type { Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { tools } from "../../../core/registry";
import { util } from "../../../core/util";
import { type PictureChange, Renderer } from "../../../engine/renderer/api";
import { Draw, type PaintEdit } from "../../../layers/drawing/api";
import { drawingAt } from "../../../tools/edited-layers";
import { SmudgeStroke } from "./smear";

/** Minimum movement of the pointer in pixels that smudges. */
const MIN_MOVE_PX = 0.4;
/** Strength of smudging at the beginning of a stroke, as a fraction of its full strength. */
const FIRST_STRENGTH = 0.35;

interface Drag {
  layer: Layer;
  edit: PaintEdit;
  stroke: SmudgeStroke;
  change: PictureChange;
  strength: number;
  last: Point;
}

let drag: Drag | null = null;

const size = () => Math.max(4, Number(App.state.toolOpts.smudgeSize) || 28);
const strength = () => util.clamp((Number(App.state.toolOpts.smudgeStrength) || 55) / 100, 0.05, 1);

/** Ends a stroke of the smudge tool. The smudged pixels have already been drawn into the bitmap or discarded. */
function endStroke({ layer, stroke, change }: Drag): void {
  stroke.release();
  layer.rt.stroke = null;
  // Tell the renderer that this is the last change of the stroke.
  change.goesOn = false;
  Renderer.request(change);
  drag = null;
}

function finish(): void {
  if (!drag) return;
  const { layer, edit, stroke } = drag;
  const { box } = stroke.touched;
  if (box) Draw.paint(edit, box, stroke.pieces());
  endStroke(drag);
  if (box) Draw.end(edit, "Hòa màu");
  else Draw.cancelGrow(layer);
}

tools.add({
  id: "smudge",
  label: "Hòa màu",
  icon: "smudge",
  group: "draw",
  order: 31.5,
  cursor: "none",
  hint: "Kéo để hòa / phết màu (như ngón tay). Không có phím tắt. Space: kéo khung xem.",
  options: [
    {
      type: "range",
      key: "smudgeSize",
      label: "Cỡ ngón",
      min: 4,
      max: 200,
      step: 1,
      default: 28,
      suffix: " px",
    },
    {
      type: "range",
      key: "smudgeStrength",
      label: "Độ trộn",
      min: 5,
      max: 100,
      step: 1,
      default: 55,
      suffix: "%",
    },
  ],

  onPointerDown(press) {
    const options = { grow: true, late: true };
    const edit = press.button === 0 ? Draw.beginPress(options, () => drawingAt(press), press) : null;
    if (!edit) return;
    const { layer } = edit;
    const last = Draw.toLocal(layer, press.x, press.y);
    const stroke = new SmudgeStroke(edit.canvas, Draw.sizeFor(layer, size()) / 2, edit.room, layer.alphaLock);
    const change = { layer, goesOn: true, take: () => stroke.take() };
    drag = { layer, edit, stroke, change, strength: strength(), last };
    layer.rt.stroke = stroke;
    stroke.touch(last, drag.strength * FIRST_STRENGTH);
    Renderer.request(change);
  },

  onPointerMove({ x, y }) {
    if (!drag) return;
    const { layer, stroke, change, last } = drag;
    const to = Draw.toLocal(layer, x, y);
    Draw.tellBeyond(drag.edit, { x, y }, to);
    if (Math.hypot(to.x - last.x, to.y - last.y) < MIN_MOVE_PX) return;
    stroke.drag(last, to, drag.strength);
    drag.last = to;
    Renderer.request(change);
  },

  onPointerUp: finish,
  onDeactivate: finish,

  onCancel(why) {
    if (drag && why === "cancel") {
      const { layer } = drag;
      endStroke(drag);
      Draw.cancelGrow(layer);
      Renderer.request();
    }
    finish();
  },

  drawOverlay: (ctx, viewer) => Draw.brushCursor(ctx, viewer, size()),
});
