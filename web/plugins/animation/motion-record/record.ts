import { App } from "../../../core/app";
import type { Pair } from "../../../core/geometry";
import type { ViewerApi } from "../../../core/ports";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { writeAlong } from "../../../model/pieces";
import { overlayPainters, Viewer } from "../../../panels/viewer/api";
import { pickKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { MotionRec, type MotionRecApi } from "../motion-record-api";
import { speed } from "./options";
import { MotionRecording } from "./take";

const TRAIL_DURATION_MS = 8000;
const MAX_TIME_ERROR = 1e-6;
const RED = "#ff4d3d";
const CANCELLED = "Đã hủy ghi chuyển động";

let runningRecording: MotionRecording | null = null;
/** The line that the pointer drew in the last recording, and the time when the recording ended. */
let lastTrail: { trail: readonly Pair[]; time: number } | null = null;

/**
 * The result of a recording for one property: times in seconds, the value at each time, and the start and end of the
 * recording (`span`).
 */
interface Recorded {
  layerId: string;
  prop: string;
  times: number[];
  values: Pair[];
  span: [number, number];
}

function keyframesFor({ layerId, prop, ts, vs }: MotionRecording["items"][number], fps: number): Recorded[] {
  const isLongEnough = ts.length > 1 && ts.at(-1)! - ts[0]! >= 0.5 / fps;
  if (!isLongEnough) return [];
  const { algo, options } = MotionRec;
  const evenSamples = algo.resample(ts, vs, fps);
  const smoothValues = algo.smooth(evenSamples.vs, options.smooth);
  const neededIndices = algo.rdp(evenSamples.ts, smoothValues, Number(options.tol) || 0);
  return [
    {
      layerId,
      prop,
      times: neededIndices.map((i) => evenSamples.ts[i]!),
      values: neededIndices.map((i) => smoothValues[i]!),
      span: [evenSamples.ts[0]!, evenSamples.ts.at(-1)!],
    },
  ];
}

/** Creates keyframes from the recorded values of one property, and returns the ids of the keyframes. */
function createKeys(layer: Layer, { prop, times, values, span: [from, to] }: Recorded): string[] {
  const isInside = (t: number) => t >= from - MAX_TIME_ERROR && t <= to + MAX_TIME_ERROR;
  if (MotionRec.options.overwrite && layer.keys[prop]) {
    layer.keys[prop] = layer.keys[prop].filter(({ t }) => !isInside(t));
  }
  layer.expanded = true;
  const keys = times.map((t, i) => Anim.setKey(layer, prop, t, values[i]!));
  for (const key of keys) Anim.setInterp(key, "linear");
  return keys.map(({ id }) => id);
}

/**
 * Creates keyframes from the recorded values on all parts of the layer, if it was cut. Returns the ids of the
 * keyframes on the part where the recording began.
 */
function createKeysAlong(recorded: Recorded): string[] {
  const layer = App.getLayer(recorded.layerId);
  if (!layer) return [];
  return writeAlong(layer, ...recorded.span, (piece) => createKeys(piece, recorded))[0]!;
}

function endRecording(): MotionRecording | null {
  const ended = runningRecording;
  runningRecording = null;
  if (!ended) return null;
  ended.end();
  App.emit("motionrec:state", { recording: false });
  return ended;
}

function drawTrail(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  const isFresh =
    lastTrail && MotionRec.options.trail && performance.now() - lastTrail.time < TRAIL_DURATION_MS;
  const trail = runningRecording?.trail ?? (isFresh ? lastTrail!.trail : []);
  if (trail.length < 2) return;
  const points = trail.map(([x, y]) => viewer.compToScreen(x, y));
  ctx.beginPath();
  for (const { x, y } of points) ctx.lineTo(x, y);
  ctx.lineWidth = 2;
  ctx.strokeStyle = runningRecording ? RED : "rgba(255, 160, 60, 0.8)";
  if (!runningRecording) ctx.setLineDash([5, 4]);
  ctx.stroke();
  ctx.setLineDash([]);
  if (!runningRecording) return;
  const { x, y } = points.at(-1)!;
  ctx.beginPath();
  ctx.arc(x, y, 5, 0, 2 * Math.PI);
  ctx.fillStyle = RED;
  ctx.fill();
}

export const recording = {
  isRecording: () => runningRecording !== null,

  begin(kind, targets, { x, y }) {
    if (runningRecording || !targets.length) return;
    runningRecording = new MotionRecording(kind, targets, [x, y]);
    App.emit("motionrec:state", { recording: true });
    Viewer.drawOverlay();
  },

  move(x, y) {
    if (runningRecording) runningRecording.pointer = [x, y];
  },

  finish(commit) {
    const ended = endRecording();
    if (!ended || !commit) return null;
    const items = ended.items.filter(({ layerId }) => App.getLayer(layerId));
    if (!items.length) {
      UI.toast(CANCELLED);
      return null;
    }
    const fps = util.fpsOf();
    const results = items.flatMap((item) => keyframesFor(item, fps));
    if (!results.length) {
      UI.toast("Ghi quá ngắn — hãy giữ chuột và kéo lâu hơn", "warn");
      return null;
    }
    const samples = items.reduce((sum, { ts }) => sum + ts.length, 0);
    const keys = App.edit("Ghi chuyển động", () => results.flatMap(createKeysAlong));
    pickKeys([...new Set(keys)]);
    lastTrail = { trail: ended.trail, time: performance.now() };
    setTimeout(() => Viewer.drawOverlay(), TRAIL_DURATION_MS);
    Renderer.request();
    App.Timeline?.schedule();
    UI.toast(`Đã ghi ${keys.length} keyframe (từ ${samples} mẫu)`);
    return { keys: keys.length, samples };
  },

  cancel() {
    const ended = endRecording();
    if (ended) UI.toast(CANCELLED);
    Renderer.request();
    Viewer.drawOverlay();
    return ended !== null;
  },

  drawOverlay(ctx, viewer) {
    drawTrail(ctx, viewer);
    if (!MotionRec.isOn()) return;
    ctx.font = "bold 12px sans-serif";
    ctx.fillStyle = runningRecording ? RED : "#ffb3a8";
    const text = runningRecording
      ? `● ĐANG GHI ${speed()}x`
      : `● Sẵn sàng ghi ${speed()}x — giữ chuột kéo clip / ghim`;
    ctx.fillText(text, 12, 20);
  },
} satisfies Partial<MotionRecApi>;

overlayPainters.add({
  id: "motion-record",
  order: 61,
  draw: (ctx, viewer) => MotionRec.drawOverlay(ctx, viewer),
});
