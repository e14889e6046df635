import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { editable, hasSize, now } from "../edited-layers";
import { isPastCorners, KNOB_DISTANCE_PX } from "../grip";

const HANDLE_REACH_PX = 9;
const ACCENT = "#4aa3ff";

export interface HandleHit {
  layer: Layer;
  mode: "scale" | "rot";
}

/**
 * A feature that draws its own handles for some layers, such as the handles for distorting a layer. The selection
 * tool draws no frame and no handles for these layers.
 */
export interface FrameStandIn extends Ordered {
  order: number;
  /** Whether the feature, and not the selection tool, draws the handles for this layer. */
  stands(layer: Layer): boolean;
}

export const frameStandIns = new OrderedList<FrameStandIn>("Khung chọn");

/**
 * Returns the selected layers for which the selection tool draws a frame with handles. Layers for which another feature
 * draws its own handles (`frameStandIns`) are left out.
 */
const layersWithFrame = () =>
  App.getSelectedLayers().filter(
    (layer) => Renderer.isActive(layer, now()) && !frameStandIns.first((one) => one.stands(layer)),
  );

const middle = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });
const near = (a: Point, b: Point, reach = HANDLE_REACH_PX) => Math.hypot(a.x - b.x, a.y - b.y) <= reach;

function screenCorners(layer: Layer): Point[] {
  return Renderer.corners(layer, now()).map(({ x, y }) => App.Viewer.compToScreen(x, y));
}

const onStage = ({ x, y }: Point) => x >= 0 && y >= 0 && x <= App.Viewer.stageW && y <= App.Viewer.stageH;

/**
 * Returns the position of the rotation handle. It lies beyond the middle of the frame's top edge, also if the layer
 * is rotated or flipped. If this position is outside the viewer, the handle is placed inside the frame.
 */
function rotationHandle([topLeft, topRight, bottomRight]: Point[]): Point {
  const top = middle(topLeft, topRight);
  const center = middle(topLeft, bottomRight);
  const [dx, dy] = [top.x - center.x, top.y - center.y];
  const length = Math.hypot(dx, dy) || 1;
  const at = (far: number) => ({ x: top.x + (dx / length) * far, y: top.y + (dy / length) * far });
  const outside = at(KNOB_DISTANCE_PX);
  return onStage(outside) || length < 3 * KNOB_DISTANCE_PX ? outside : at(-KNOB_DISTANCE_PX);
}

/**
 * Returns the handle at a point of the viewer. If handles of several layers overlap, the layer that was selected last
 * wins, and its rotation handle comes before its corners.
 */
export function handleAt(point: Point): HandleHit | null {
  for (const layer of layersWithFrame().reverse()) {
    if (!editable(layer)) continue;
    const corners = screenCorners(layer);
    // All corners of a layer scaled to zero lie on one point. Ignore them, so that clicks on this point reach the
    // layers below.
    if (near(corners[0], corners[2], 1)) continue;
    if (near(rotationHandle(corners), point)) return { layer, mode: "rot" };
    const { x, y } = Renderer.anchorWorld(layer, now());
    const anchor = App.Viewer.compToScreen(x, y);
    // A corner that coincides with the anchor point can't be used for scaling: its distance from the anchor point is
    // 0.
    const scales = (corner: Point) => near(corner, point) && !near(corner, anchor, 2);
    if (!isPastCorners(corners, point, HANDLE_REACH_PX) && corners.some(scales))
      return { layer, mode: "scale" };
  }
  return null;
}

function drawFrame(ctx: CanvasRenderingContext2D, layer: Layer): void {
  const corners = screenCorners(layer);
  ctx.beginPath();
  for (const { x, y } of corners) ctx.lineTo(x, y);
  ctx.closePath();
  ctx.stroke();
  if (layer.locked) return;
  const top = middle(corners[0], corners[1]);
  const round = rotationHandle(corners);
  ctx.beginPath();
  ctx.moveTo(top.x, top.y);
  ctx.lineTo(round.x, round.y);
  ctx.stroke();
  ctx.beginPath();
  ctx.arc(round.x, round.y, 5, 0, Math.PI * 2);
  for (const { x, y } of corners) ctx.rect(x - 4, y - 4, 8, 8);
  ctx.fill();
  ctx.stroke();
}

export function drawFrames(ctx: CanvasRenderingContext2D): void {
  ctx.strokeStyle = ACCENT;
  ctx.fillStyle = "#fff";
  ctx.lineWidth = 1.5;
  for (const layer of layersWithFrame()) if (layer.visible && hasSize(layer)) drawFrame(ctx, layer);
}
