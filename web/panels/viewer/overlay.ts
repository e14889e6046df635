/*
 * Draws everything that lies over the viewer's picture, from the composition's frame and grid to
 * the guides, anchors and outline of layers. The painters are registered in `overlayPainters` when
 * the module loads, and `drawOverlay` clears the canvas and runs them at each redraw. They work in
 * CSS pixels and may change the context freely, as its state is restored after each one. Positions
 * in the shown composition are converted by `_c2s`, those in the edited one by `compToScreen`; the
 * two differ while a nested composition is edited.
 */
import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Renderer } from "../../engine/renderer/api";
import { Inplace } from "../../model/inplace/api";
import { overlayPainters, Viewer } from "./api";

/**
 * Only builds the path; the caller strokes it. On an empty path the first `lineTo` acts like
 * `moveTo`, so the first point needs no special case.
 */
function polygon(ctx: CanvasRenderingContext2D, points: Point[]): void {
  ctx.beginPath();
  for (const { x, y } of points) ctx.lineTo(x, y);
  ctx.closePath();
}

/**
 * Doesn't begin a new path, so that callers can collect many lines and stroke them together.
 */
function line(ctx: CanvasRenderingContext2D, x1: number, y1: number, x2: number, y2: number): void {
  ctx.moveTo(x1, y1);
  ctx.lineTo(x2, y2);
}

const crisp = (v: number) => Math.round(v) + 0.5;

/** Whether the layer can be seen and selected in the viewer at the current time. */
function isVisibleNow(layer: Layer | null): layer is Layer {
  const t = App.state.time;
  return !!layer?.visible && Renderer.isActive(layer, t) && Renderer.layerSize(layer, t).w > 0;
}

const screenCorners = (layer: Layer, viewer: ViewerApi): Point[] =>
  Renderer.corners(layer, App.state.time).map(({ x, y }) => viewer.compToScreen(x, y));

function drawFrame(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  const { width, height } = viewer.dispComp();
  ctx.strokeStyle = "rgba(255, 255, 255, 0.18)";
  ctx.lineWidth = 1;
  const a = viewer._c2s(0, 0);
  const c = viewer._c2s(width, height);
  // `strokeRect` can't draw a rectangle that is turned against the axes, so a rotated frame is
  // drawn through its four corners.
  if (viewer.rot) {
    polygon(ctx, [a, viewer._c2s(width, 0), c, viewer._c2s(0, height)]);
    ctx.stroke();
  } else {
    // The size is the difference of the rounded corners, so the far edges are crisp too. From 10.4
    // to 110.6, the frame starts at 10.5, is 111 - 10 = 101 wide and ends at 111.5.
    ctx.strokeRect(
      crisp(a.x),
      crisp(a.y),
      Math.round(c.x) - Math.round(a.x),
      Math.round(c.y) - Math.round(a.y),
    );
  }
}

function drawGrid(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  if (!viewer.showGrid) return;
  const comp = viewer.dispComp();
  const [w, h] = [comp.width * viewer.zoom, comp.height * viewer.zoom];
  const origin = viewer._c2s(0, 0);
  // In a rotated view the canvas itself is moved and turned. The lines below can then be drawn as
  // if the view were straight, starting at (0, 0).
  if (viewer.rot) {
    ctx.translate(origin.x, origin.y);
    ctx.rotate((viewer.rot * Math.PI) / 180);
  }
  const { x: left, y: top } = viewer.rot ? { x: 0, y: 0 } : origin;
  // Lines are 100 composition pixels apart, but at least 10 CSS pixels, so that they don't merge
  // when zoomed out. A zoom of 0.5 gives 50; a zoom of 0.05 would give 5 and is raised to 10.
  const step = Math.max(10, Math.round(100 * viewer.zoom));
  ctx.strokeStyle = "rgba(255, 255, 255, 0.12)";
  ctx.lineWidth = 1;
  ctx.beginPath();
  // The extra pixel still lets the line at the far edge be drawn if rounding has put it slightly
  // outside.
  for (let x = left; x <= left + w + 1; x += step) line(ctx, crisp(x), top, crisp(x), top + h);
  for (let y = top; y <= top + h + 1; y += step) line(ctx, left, crisp(y), left + w, crisp(y));
  ctx.stroke();
  ctx.strokeStyle = "rgba(255, 60, 60, 0.5)";
  ctx.beginPath();
  line(ctx, crisp(left + w / 2), top, crisp(left + w / 2), top + h);
  line(ctx, left, crisp(top + h / 2), left + w, crisp(top + h / 2));
  ctx.stroke();
}

/** Draws the outline and name of a nested composition while the user edits it inside the outer one. */
function drawChild(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  const comp = App.project.comp;
  if (Inplace.st?.childId !== comp.id) return;
  const corners = [
    [0, 0],
    [comp.width, 0],
    [comp.width, comp.height],
    [0, comp.height],
  ].map(([x, y]) => viewer.compToScreen(x, y));
  const label = `▾ ${comp.name}`;
  ctx.font = "11px sans-serif";
  // If the frame extends beyond the viewer, its name is moved so that it stays visible.
  const x = util.clamp(corners[0].x + 4, 4, Math.max(4, viewer.stageW - ctx.measureText(label).width - 4));
  // The baseline stays at least 12 pixels below the top, so that the 11-pixel text isn't cut off
  // there.
  const y = util.clamp(corners[0].y - 5, 12, viewer.stageH - 5);
  polygon(ctx, corners);
  // Draw a dark line first and a light one on top, so that the frame is visible on any picture.
  ctx.strokeStyle = "rgba(0, 0, 0, 0.45)";
  ctx.lineWidth = 3;
  ctx.stroke();
  ctx.strokeText(label, x, y);
  ctx.strokeStyle = ctx.fillStyle = "#c9a7ff";
  ctx.lineWidth = 1.2;
  ctx.setLineDash([6, 4]);
  ctx.stroke();
  ctx.fillText(label, x, y);
}

function drawGuides(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  for (const layer of App.project.layers) {
    const type = App.layerType(layer);
    if (!type?.drawGuide) continue;
    ctx.save();
    // An error is caught for each layer, so one failing guide doesn't keep the others from being
    // drawn. The `restore` after it runs in both cases.
    try {
      if (isVisibleNow(layer)) type.drawGuide(ctx, layer, viewer, screenCorners(layer, viewer));
    } catch (error) {
      console.error("[Guide]", error);
    }
    ctx.restore();
  }
}

function drawAnchors(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  for (const layer of App.getSelectedLayers()) {
    if (!isVisibleNow(layer)) continue;
    const anchor = Renderer.anchorWorld(layer, App.state.time);
    const { x, y } = viewer.compToScreen(anchor.x, anchor.y);
    ctx.beginPath();
    ctx.arc(x, y, 5, 0, Math.PI * 2);
    line(ctx, x - 10, y, x + 10, y);
    line(ctx, x, y - 10, x, y + 10);
    // The path stays after `stroke`, so it is drawn twice: wide and dark first, then narrow and
    // light, to stand out on any picture.
    ctx.lineWidth = 3;
    ctx.strokeStyle = "rgba(0, 0, 0, 0.65)";
    ctx.stroke();
    ctx.lineWidth = 1.2;
    ctx.strokeStyle = "#ffd45c";
    ctx.stroke();
  }
}

/** Draws a frame around the selected layer. The select tool draws its own frames instead. */
function drawOutline(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  const layer = App.getSelectedLayer();
  if (App.state.tool === "select" || !isVisibleNow(layer)) return;
  ctx.setLineDash([4, 4]);
  ctx.lineWidth = 1;
  ctx.strokeStyle = "rgba(90, 160, 255, 0.55)";
  polygon(ctx, screenCorners(layer, viewer));
  ctx.stroke();
}

overlayPainters.add({ id: "frame", order: 10, draw: drawFrame });
overlayPainters.add({ id: "grid", order: 20, draw: drawGrid });
overlayPainters.add({ id: "child", order: 30, draw: drawChild });
overlayPainters.add({
  id: "tool",
  order: 40,
  draw: (ctx, viewer) => App.getTool()?.drawOverlay?.(ctx, viewer),
});
overlayPainters.add({ id: "guides", order: 100, draw: drawGuides });
overlayPainters.add({ id: "anchors", order: 110, draw: drawAnchors });
overlayPainters.add({ id: "outline", order: 120, draw: drawOutline });

/**
 * Gives at least 1, so the canvas keeps a valid size while the viewer has none. With a pixel ratio
 * of 1.5, 101 CSS pixels become 152.
 */
const device = (size: number) => Math.max(1, Math.round(size * devicePixelRatio));

/**
 * Resizes the overlay canvas, which covers the viewer's picture, to the viewer's size in device pixels. Returns
 * whether the size has changed.
 */
export function sizeOverlay(): boolean {
  const { overlay, stageW, stageH } = Viewer;
  // Setting the width or height clears a canvas and resets its context, even if the value is the
  // same. So it is done only for a real change.
  if (!overlay || (overlay.width === device(stageW) && overlay.height === device(stageH))) return false;
  overlay.width = device(stageW);
  overlay.height = device(stageH);
  return true;
}

export function drawOverlay(): void {
  const ctx = Viewer.octx;
  if (!ctx || !Viewer.dispComp()) return;
  sizeOverlay();
  // Must follow `sizeOverlay`, because resizing resets the transform. It replaces the old
  // transform, so the scale doesn't add up over redraws. With a pixel ratio of 2, a painter's x of
  // 10 lands on device pixel 20.
  ctx.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
  ctx.clearRect(0, 0, Viewer.stageW, Viewer.stageH);
  // Other line joins would draw spikes at sharp corners of paths and letters.
  ctx.lineJoin = "round";
  overlayPainters.each((painter) => {
    ctx.save();
    // Without a `catch`, an error from a painter is passed on, but the saved state is restored
    // first.
    try {
      painter.draw(ctx, Viewer);
    } finally {
      ctx.restore();
    }
  });
}
