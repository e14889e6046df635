import { App } from "../../../../core/app";
import { mulMat } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Engine } from "../../../../engine/playback/api";
import { Renderer } from "../../../../engine/renderer/api";
import { Draw, frameFollowers } from "../../../../layers/drawing/api";
import { overlayPainters, Viewer } from "../../../../panels/viewer/api";
import { PixelSel, type PixelSelApi } from "../../selection-api";
import { selectionState } from "../state";
import { buildOutline } from "./outline";
import { PHASES, strokeDashed } from "./strokes";

const TICK_MS = 140;
/** Milliseconds between updates of the selection's outline while a stroke keeps changing the selection. */
const REBUILD_MS = 90;
/**
 * Maximum number of corners for which the selection's outline is animated. With more corners, the dashes stand still,
 * because drawing takes too long.
 */
const MAX_ANIMATED_CORNERS = 100_000;

/**
 * Distance in pixels between the points that are added to straight edges of the selection's outline. With these
 * points, the edges can bend like a deformed picture.
 */
const POINT_DISTANCE_PX = 6;

interface Outline {
  version: number;
  loops: number[][];
  path: Path2D;
  corners: number;
  builtAt: number;
}

let outline: Outline | null = null;
let phase = 0;
let timer: ReturnType<typeof setInterval> | undefined;
/** Offset in pixels of the selection's outline while a stroke temporarily enlarges the drawing. */
let temporaryShift = { x: 0, y: 0 };

function pathOf(loops: readonly ArrayLike<number>[]): Path2D {
  const path = new Path2D();
  for (const loop of loops) {
    path.moveTo(loop[0]!, loop[1]!);
    for (let i = 2; i < loop.length; i += 2) path.lineTo(loop[i]!, loop[i + 1]!);
    // Close the loop by a line. `closePath()` would search the whole path each time, which takes seconds for many
    // loops.
    path.lineTo(loop[0]!, loop[1]!);
  }
  return path;
}

function currentOutline(): Outline {
  const now = performance.now();
  const isCurrent = outline?.version === selectionState.version;
  if (outline && (isCurrent || (selectionState.stroking && now - outline.builtAt < REBUILD_MS)))
    return outline;
  const { mask, w, h } = selectionState.selection!;
  const loops = buildOutline(mask, w, h);
  const corners = loops.reduce((sum, loop) => sum + loop.length / 2, 0);
  outline = { version: selectionState.version, loops, path: pathOf(loops), corners, builtAt: now };
  return outline;
}

/**
 * Adds points along the straight edges of the selection's outline, so that the edges can bend with a deformed
 * picture. Also moves all points by `temporaryShift`, which isn't 0 while a stroke enlarges the drawing.
 */
function withMorePoints(loop: readonly number[]): number[] {
  const points: number[] = [];
  for (let i = 0; i < loop.length; i += 2) {
    const [x, y] = [loop[i]!, loop[i + 1]!];
    const [dx, dy] = [loop[(i + 2) % loop.length]! - x, loop[(i + 3) % loop.length]! - y];
    const count = Math.ceil(Math.hypot(dx, dy) / POINT_DISTANCE_PX);
    for (let k = 0; k < count; k++)
      points.push(x + (dx * k) / count + temporaryShift.x, y + (dy * k) / count + temporaryShift.y);
  }
  return points;
}

/** The selection's outline on a deformed picture. It is reused while only its dashes move. */
let deformedOutline: { of: Outline; path: Path2D } | null = null;
for (const event of ["project:changed", "comp:changed", "time:changed"] as const) {
  App.on(event, () => {
    deformedOutline = null;
  });
}

/**
 * Returns the selection's outline, deformed like the layer. Converts all loops in one call, because the outline may
 * have thousands of loops.
 */
function bentPath(layer: Layer, { loops }: Outline): Path2D {
  const detailedLoops = loops.map(withMorePoints);
  const deformedPoints = Draw.bentPoints(layer, Float64Array.from(detailedLoops.flat()))!;
  let from = 0;
  return pathOf(detailedLoops.map(({ length }) => deformedPoints.subarray(from, (from += length))));
}

/** Returns the selection's outline in pixels of the layer's frame, including the layer's deformation. */
function shownPath(layer: Layer): Path2D {
  const outline = currentOutline();
  if (deformedOutline?.of === outline) return deformedOutline.path;
  if (Draw.bentPoints(layer, new Float64Array(2))) {
    deformedOutline = { of: outline, path: bentPath(layer, outline) };
    return deformedOutline.path;
  }
  const path = new Path2D();
  path.addPath(outline.path, new DOMMatrix([1, 0, 0, 1, temporaryShift.x, temporaryShift.y]));
  return path;
}

function tick(): void {
  if (Engine.playing || (outline?.corners ?? 0) > MAX_ANIMATED_CORNERS) return;
  phase = (phase + 1) % PHASES;
  Viewer.drawOverlay();
}

App.on("pixelsel:changed", ({ has }) => {
  temporaryShift = { x: 0, y: 0 };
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
    if (layer.id !== selectionState.selection?.layerId) return;
    temporaryShift = { x: temporaryShift.x + pixels.x, y: temporaryShift.y + pixels.y };
    deformedOutline = null;
  },
});

export const ants = {
  drawOverlay(ctx, viewer) {
    const layer = PixelSel.layer();
    if (!layer) return;
    const t = App.state.time;
    const { w, h } = Renderer.layerSize(layer, t);
    const toLayer: Matrix = [1, 0, 0, 1, -w / 2, -h / 2];
    const toComp = mulMat(Renderer.worldMatrix(layer, t), toLayer);
    const edge = new Path2D();
    edge.addPath(shownPath(layer), new DOMMatrix(mulMat(viewer.viewMatrix(), toComp)));
    strokeDashed(ctx, edge, phase);
  },
} satisfies Partial<PixelSelApi>;

overlayPainters.add({
  id: "pixel-selection",
  order: 50,
  draw: (ctx, viewer) => PixelSel.drawOverlay(ctx, viewer),
});
