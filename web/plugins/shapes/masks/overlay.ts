/*
 * Draws the outlines of the selected layer's shape paths and masks over the viewer. The painter
 * walks through `Masks.editables`, and `drawPath` reads each path at the current time and converts
 * it to stage coordinates. The active path has a thicker line, and its vertices appear while an
 * editing tool is chosen. Which of them are selected comes from the shared `Masks.state.sel`.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import {
  type FlatPath,
  type PathVertex,
  trace,
  transformed,
  vertexCount,
  verts,
} from "../../../model/path/bezier";
import { overlayPainters } from "../../../panels/viewer/api";
import { hasSize, now } from "../../../tools/edited-layers";
import { type EditablePath, type Mask, Masks } from "../masks-api";
import { toStage } from "./edit/paths";

type Ctx = CanvasRenderingContext2D;

/** Tools with which the user can drag the vertices of a path. */
const EDIT_TOOLS = ["select", "pen", "maskrect", "maskellipse"];
const SHAPE_COLOR = "#4fd1ff";
const FULL_CIRCLE = Math.PI * 2;

const isOff = (path: EditablePath) => (path as Partial<Mask>).mode === "none";

/**
 * A mask that is switched off is faint even while it is edited. Otherwise only shape paths that
 * aren't being edited are dimmed.
 */
function opacityOf(isShape: boolean, path: EditablePath, edited: boolean): number {
  if (isOff(path)) return 0.45;
  return isShape && !edited ? 0.55 : 1;
}

/**
 * `dx` and `dy` are relative to the vertex: a vertex at (10, 10) with the offset (5, 0) has its
 * dot at (15, 10). A handle of zero length would lie hidden under the vertex, so it is skipped.
 */
function drawHandle(ctx: Ctx, { x, y }: PathVertex, dx: number, dy: number): void {
  if (!dx && !dy) return;
  ctx.lineWidth = 1;
  ctx.beginPath();
  ctx.moveTo(x, y);
  ctx.lineTo(x + dx, y + dy);
  ctx.stroke();
  ctx.beginPath();
  ctx.arc(x + dx, y + dy, 3.5, 0, FULL_CIRCLE);
  ctx.fillStyle = "#fff";
  ctx.fill();
  ctx.stroke();
}

function drawVertices(ctx: Ctx, path: FlatPath, closed: boolean, color: string): void {
  for (const [i, vertex] of verts(path).entries()) {
    const { x, y, ix, iy, ox, oy } = vertex;
    const selected = Masks.state.sel.includes(i);
    ctx.strokeStyle = color;
    if (selected) {
      drawHandle(ctx, vertex, ix, iy);
      drawHandle(ctx, vertex, ox, oy);
    }
    // The ring marks the start of an open path.
    if (i === 0 && !closed) {
      ctx.beginPath();
      ctx.arc(x, y, 7, 0, FULL_CIRCLE);
      ctx.stroke();
    }
    ctx.fillStyle = selected ? color : "#fff";
    ctx.strokeStyle = "#000";
    ctx.lineWidth = 1.2;
    ctx.fillRect(x - 4, y - 4, 8, 8);
    ctx.strokeRect(x - 4, y - 4, 8, 8);
  }
}

function drawPath(ctx: Ctx, layer: Layer, path: EditablePath, place: number): void {
  const value = Anim.value(layer, Masks.prop(path, "path"), now());
  if (!Array.isArray(value) || !vertexCount(value)) return;
  const isShape = Masks.isShapePath(layer, path);
  const edited = path === Masks.getActive(layer);
  const color = isShape ? SHAPE_COLOR : Masks.COLORS[place % Masks.COLORS.length]!;
  const closed = path.closed !== false;
  // The points are transformed instead of the canvas, so lines and vertex squares keep their size
  // however large the layer is shown.
  const shown = transformed(value, toStage(layer, path));
  ctx.strokeStyle = color;
  ctx.lineWidth = edited ? 2 : 1.2;
  ctx.globalAlpha = opacityOf(isShape, path, edited);
  trace(ctx, shown, closed);
  ctx.stroke();
  // Vertices are drawn at full strength, even if the outline is faint.
  ctx.globalAlpha = 1;
  if (edited && EDIT_TOOLS.includes(App.state.tool)) drawVertices(ctx, shown, closed, color);
}

overlayPainters.add({
  id: "paths",
  order: 70,
  draw(ctx) {
    const layer = App.getSelectedLayer();
    if (!layer || !Renderer.isActive(layer, now()) || !hasSize(layer)) return;
    for (const [place, path] of Masks.editables(layer).entries()) drawPath(ctx, layer, path, place);
  },
});
