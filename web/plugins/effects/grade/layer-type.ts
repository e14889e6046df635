import { App } from "../../../core/app";
import type { Point } from "../../../core/geometry";
import { layerTypes } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { eachClipOnce } from "../../../model/pieces";
import { AdjLayer } from "../grade-api";

const LABEL = "Lớp điều chỉnh";
const COLOR = "#7a6ad4";
const OUTLINE = "#b8a6ff";
const MIN_DURATION = 0.5;
const RADIUS = 8;

App.registerIcon(
  "adjust",
  '<circle cx="12" cy="12" r="8"/><path d="M12 4v16"/><path d="M12 4a8 8 0 0 0 0 16z" fill="currentColor" fill-opacity=".85" stroke="none"/>',
);

/** Size of an adjustment layer. It is only stored if it isn't the size of the composition. */
interface AdjustmentData {
  w?: number;
  h?: number;
}

/** Returns the number in an automatic layer name. The first layer has no number and counts as 1. */
function numberOf(name: string): number {
  const found = /^Lớp điều chỉnh(?: (\d+))?$/.exec(name);
  return found ? Number(found[1] ?? 1) : 0;
}

function traced(ctx: CanvasRenderingContext2D, corners: readonly Point[]): void {
  ctx.beginPath();
  for (const { x, y } of corners) ctx.lineTo(x, y);
  ctx.closePath();
}

layerTypes.add({
  id: "adjustment",
  label: LABEL,
  commandLabel: 'Lớp điều chỉnh (Adjustment Layer — trước đây "Lớp chỉnh màu")',
  icon: "adjust",
  color: COLOR,
  creatable: true,
  paints: "below",
  followsDuration: true,

  create(layer) {
    const { comp, layers } = App.project;
    const others = layers.filter((one) => one.type === "adjustment" && one !== layer);
    const highest = Math.max(0, ...others.map((one) => numberOf(one.name)));
    layer.name = highest ? `${LABEL} ${highest + 1}` : LABEL;
    layer.data = {};
    layer.colorOn = true;
    layer.dur = Math.max(MIN_DURATION, (comp.duration || 5) - layer.start);
  },

  getSize({ data }) {
    const { width, height } = Renderer.curComp();
    const { w = width, h = height } = data as AdjustmentData;
    return { w, h };
  },

  draw() {},

  drawGuide(ctx, layer, _viewer, corners) {
    const [first, , third] = corners;
    const x = (first!.x + third!.x) / 2;
    const y = (first!.y + third!.y) / 2;
    ctx.save();
    ctx.lineWidth = 1.5;
    ctx.strokeStyle = OUTLINE;
    // Draw only an outline of the adjustment layer. A filled area would tint the layers below, whose colours the user
    // is adjusting.
    traced(ctx, corners);
    ctx.setLineDash([6, 4]);
    ctx.stroke();
    ctx.setLineDash([]);
    ctx.beginPath();
    ctx.arc(x, y, RADIUS, 0, 2 * Math.PI);
    ctx.moveTo(x, y - RADIUS);
    ctx.lineTo(x, y + RADIUS);
    ctx.stroke();
    ctx.fillStyle = OUTLINE;
    ctx.font = "11px sans-serif";
    ctx.textAlign = "center";
    ctx.textBaseline = "top";
    const targets = new Set(AdjLayer.targets(layer));
    const count = eachClipOnce(App.project.layers.filter(({ id }) => targets.has(id))).length;
    ctx.fillText(AdjLayer.mode(layer) === "sel" ? `Điều chỉnh • ${count} lớp` : "Điều chỉnh", x, y + 12);
    ctx.restore();
  },
});
