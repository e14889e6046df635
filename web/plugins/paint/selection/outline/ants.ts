import { App } from "../../../../core/app";
import { mulMat } from "../../../../core/geometry";
import type { Matrix } from "../../../../core/records";
import { Engine } from "../../../../engine/playback/api";
import { Renderer } from "../../../../engine/renderer/api";
import { frameFollowers } from "../../../../layers/drawing/api";
import { overlayPainters, Viewer } from "../../../../panels/viewer/api";
import { PixelSel, type PixelSelApi } from "../../selection-api";
import { held } from "../state";
import { buildOutline } from "./outline";
import { dashed, PHASES } from "./strokes";

const TICK_MS = 140;
/** While a stroke changes the selection all the time, its edge follows at this pace. */
const REBUILD_MS = 90;
/** Around more corners than that the page could not keep pace: the dashes stand still. */
const MOST_CORNERS = 100_000;

let outline: { version: number; path: Path2D; corners: number; built: number } | null = null;
let phase = 0;
let timer: ReturnType<typeof setInterval> | undefined;
/** A stroke may enlarge the drawing for its time: so far have its pixels moved meanwhile. */
let moved = { x: 0, y: 0 };

function currentPath(): Path2D {
  const now = performance.now();
  const fresh = outline?.version === held.version;
  if (outline && (fresh || (held.stroking && now - outline.built < REBUILD_MS))) return outline.path;
  const { mask, w, h } = held.selection!;
  const path = new Path2D();
  let corners = 0;
  for (const loop of buildOutline(mask, w, h)) {
    corners += loop.length / 2;
    path.moveTo(loop[0]!, loop[1]!);
    for (let i = 2; i < loop.length; i += 2) path.lineTo(loop[i]!, loop[i + 1]!);
    // closePath() looks through the whole path each time, which takes seconds where there are many loops.
    path.lineTo(loop[0]!, loop[1]!);
  }
  outline = { version: held.version, path, corners, built: now };
  return path;
}

function tick(): void {
  if (Engine.playing || (outline?.corners ?? 0) > MOST_CORNERS) return;
  phase = (phase + 1) % PHASES;
  Viewer.drawOverlay();
}

App.on("pixelsel:changed", ({ has }) => {
  moved = { x: 0, y: 0 };
  if (!has) {
    clearInterval(timer);
    timer = undefined;
    outline = null;
  } else timer ??= setInterval(tick, TICK_MS);
});

frameFollowers.add({
  id: "pixel-selection",
  order: 60,
  move(layer, { pixels }) {
    if (layer.id === held.selection?.layerId) moved = { x: moved.x + pixels.x, y: moved.y + pixels.y };
  },
});

export const ants = {
  drawOverlay(ctx, viewer) {
    const layer = PixelSel.layer();
    if (!layer) return;
    const t = App.state.time;
    const { w, h } = Renderer.layerSize(layer, t);
    const toLayer: Matrix = [1, 0, 0, 1, moved.x - w / 2, moved.y - h / 2];
    const toComp = mulMat(Renderer.worldMatrix(layer, t), toLayer);
    const edge = new Path2D();
    edge.addPath(currentPath(), new DOMMatrix(mulMat(viewer.viewMatrix(), toComp)));
    dashed(ctx, edge, phase);
  },
} satisfies Partial<PixelSelApi>;

overlayPainters.add({
  id: "pixel-selection",
  order: 50,
  draw: (ctx, viewer) => PixelSel.drawOverlay(ctx, viewer),
});
