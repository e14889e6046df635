/*
 * Draws over the viewer how the selected layers move: a dashed line for a followed path, a solid
 * one with squares for position keyframes, and a dot for the present place. Either source is first
 * turned into a `Course` in composition coordinates, so `draw` needs to know only how to convert
 * points to the screen.
 */
import { App } from "../../../core/app";
import { type Point, pointAt } from "../../../core/geometry";
import type { ViewerApi } from "../../../core/ports";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { overlayPainters } from "../../../panels/viewer/api";
import { Motion, type MotionApi } from "../motion-path-api";
import { sourceLine } from "./follow";

type Ctx = CanvasRenderingContext2D;

const PATH_COLOR = "#ffb347";
const KEYS_COLOR = "#6fd0ff";

/**
 * The course of a layer's movement: points in the composition, the positions of keyframes, and the present position.
 */
interface Course {
  points: Point[];
  keys: Point[];
  /**
   * On a followed path this is the point on the path itself, without the layer's `offset`.
   */
  now: Point;
}

function courseOnPath(layer: Layer, t: number): Course | null {
  const line = sourceLine(layer, t);
  const place = Motion.evalAt(layer, t);
  return line && place ? { points: line.pts, keys: [], now: place.comp } : null;
}

function courseOfKeys(layer: Layer, t: number): Course | null {
  const keys = Anim.sorted(layer, "pos");
  // A single key makes no line.
  if (keys.length < 2) return null;
  // The parent's matrix at `t` serves for keys of all times, so with a moving parent the whole
  // line moves along.
  const parent = Renderer.parentMatrix(layer, t);
  const keyPositions = keys.flatMap(({ v }) => (Array.isArray(v) ? [pointAt(parent, v[0]!, v[1]!)] : []));
  const [x, y] = Renderer.layerState(layer, t).pos;
  return { points: keyPositions, keys: keyPositions, now: pointAt(parent, x, y) };
}

function stroke(ctx: Ctx, points: readonly Point[], color: string, width: number): void {
  ctx.beginPath();
  // On an empty path the first `lineTo` only sets the starting point.
  for (const { x, y } of points) ctx.lineTo(x, y);
  ctx.lineWidth = width;
  ctx.strokeStyle = color;
  ctx.stroke();
}

function draw(ctx: Ctx, { points, keys, now }: Course, toScreen: (point: Point) => Point): void {
  const pointsOnScreen = points.map(toScreen);
  // The wider dark line goes first and remains visible as an edge around the coloured one.
  stroke(ctx, pointsOnScreen, "rgba(0, 0, 0, 0.55)", 3);
  if (!keys.length) ctx.setLineDash([6, 4]);
  stroke(ctx, pointsOnScreen, keys.length ? KEYS_COLOR : PATH_COLOR, 1.5);
  // The dash pattern stays set on the context, so without this reset the dot's outline would be
  // dashed too.
  ctx.setLineDash([]);
  ctx.strokeStyle = "#000";
  ctx.fillStyle = KEYS_COLOR;
  ctx.lineWidth = 1;
  for (const { x, y } of keys.map(toScreen)) {
    ctx.fillRect(x - 3, y - 3, 6, 6);
    ctx.strokeRect(x - 3, y - 3, 6, 6);
  }
  const { x, y } = toScreen(now);
  ctx.beginPath();
  ctx.arc(x, y, 5, 0, 2 * Math.PI);
  ctx.fillStyle = "#fff";
  ctx.fill();
  ctx.lineWidth = 1.5;
  ctx.stroke();
}

export const guides = {
  /** Draws the line along which each selected layer moves. */
  drawOverlay(ctx: Ctx, viewer: ViewerApi): void {
    const t = App.state.time;
    for (const layer of App.getSelectedLayers()) {
      if (!layer.visible) continue;
      const course = layer.motion?.on && layer.motion.src ? courseOnPath(layer, t) : courseOfKeys(layer, t);
      if (course) draw(ctx, course, ({ x, y }) => viewer.compToScreen(x, y));
    }
  },
} satisfies Partial<MotionApi>;

overlayPainters.add({
  id: "motion-path",
  order: 62,
  // Looks the method up at drawing time, because `Motion` receives it only after this module has
  // loaded.
  draw: (ctx, viewer) => Motion.drawOverlay(ctx, viewer),
});
