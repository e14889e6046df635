import { App } from "../../../../core/app";
import type { DragBreak, PressOwner, ToolEvent } from "../../../../core/defs";
import { at, invMat, type Point, pairOf } from "../../../../core/geometry";
import type { ViewerApi } from "../../../../core/ports";
import type { Layer } from "../../../../core/records";
import { commands, tools } from "../../../../core/registry";
import { Renderer } from "../../../../engine/renderer/api";
import { History, type HistoryTx } from "../../../../model/history/api";
import {
  corner,
  type FlatPath,
  flat,
  smoothFrom,
  split,
  vertexCount,
  verts,
} from "../../../../model/path/bezier";
import { Project } from "../../../../model/project/api";
import { Viewer } from "../../../../panels/viewer/api";
import { escapeHandlers } from "../../../../shell/keyboard/api";
import { changedOnCanvas, endStep, now } from "../../../../tools/edited-layers";
import { type EditablePath, Masks } from "../../masks-api";
import type { PathHit } from "../edit/hit";
import { pathNow, putPath, removePath, setTopology, toStage } from "../edit/paths";
import { pathHit, pressPath } from "../edit/press";
import { addPath, type DrawTarget, drawTarget, layerOf } from "./target";

/**
 * A press closes the path if it is at most this number of viewer pixels away from the first vertex. `MIN_PULL_PX` is
 * the movement after which a drag pulls handles out of a vertex.
 */
const CLOSE_REACH_PX = 9;
const MIN_PULL_PX = 3;
/** Minimum number of vertices in a path that can be closed. */
const MIN_CLOSABLE_VERTICES = 3;
const GUIDE_COLOR = "#ffd45c";

/**
 * The path that was drawn last. It can be continued while it is open, also after undo has opened it again. `created`
 * tells whether its layer was created for it.
 */
let drawing: { layerId: string; maskId: string; created: boolean } | null = null;
let press: PressOwner | null = null;
let hover: ToolEvent | null = null;

interface PathOnLayer {
  layer: Layer;
  path: EditablePath;
}

/** Returns the path that is being drawn, or null if the last one is closed or removed. */
function inProgress(): PathOnLayer | null {
  const layer = App.getLayer(drawing?.layerId);
  const path = layer && Masks.find(layer, drawing!.maskId);
  return layer && path?.closed === false ? { layer, path } : null;
}

function finish(undoStep: HistoryTx, why?: DragBreak): void {
  endStep(undoStep, why);
  Renderer.request();
}

/** Pulls two equal handles out of a vertex. The undo step ends when the pointer is released. */
function pullHandles(
  start: ToolEvent,
  undoStep: HistoryTx,
  { layer, path }: PathOnLayer,
  i: number,
  write: (path: FlatPath) => void,
): PressOwner {
  const base = verts(pathNow(layer, path));
  const { x, y } = base[i]!;
  const inverse = invMat(Masks.matrix(layer, path, now()));
  let moved = false;
  return {
    move(event) {
      moved ||= Math.hypot(event.sx - start.sx, event.sy - start.sy) >= MIN_PULL_PX;
      if (!moved) return;
      const [px, py] = at(inverse, pairOf(event));
      const [ox, oy] = [px - x, py - y];
      write(flat(base.map((at, k) => (k === i ? { x, y, ix: -ox, iy: -oy, ox, oy } : at))));
    },
    up: () => finish(undoStep),
    end: (why) => finish(undoStep, why),
  };
}

/**
 * Pulls handles out of a vertex of the path that is being drawn. This path has no keyframes yet, so its record is
 * changed directly.
 */
function pullNew(event: ToolEvent, undoStep: HistoryTx, pathOnLayer: PathOnLayer, i: number): PressOwner {
  return pullHandles(event, undoStep, pathOnLayer, i, (path) => {
    pathOnLayer.path.path = path;
    changedOnCanvas();
  });
}

const stepLabel = (shape: boolean) => (shape ? "Bút (lớp hình)" : "Bút mặt nạ");

function closes({ sx, sy }: ToolEvent, { layer, path }: PathOnLayer): boolean {
  const vertices = verts(path.path);
  if (vertices.length < MIN_CLOSABLE_VERTICES) return false;
  const [x, y] = at(toStage(layer, path), pairOf(vertices[0]!));
  return Math.hypot(x - sx, y - sy) <= CLOSE_REACH_PX;
}

function goOn(event: ToolEvent, pathOnLayer: PathOnLayer): PressOwner | null {
  const { layer, path } = pathOnLayer;
  App.setSelection([layer.id]);
  const undoStep = History.begin(stepLabel(Masks.isShapePath(layer, path)));
  if (closes(event, pathOnLayer)) {
    path.closed = true;
    Masks.setActive(layer.id, path.id, [0]);
    finish(undoStep);
    return null;
  }
  const [x, y] = at(invMat(Masks.matrix(layer, path, now())), pairOf(event));
  const vertices = [...verts(pathNow(layer, path)), corner(x, y)];
  const last = vertices.length - 1;
  setTopology(layer, path, flat(vertices));
  Masks.setActive(layer.id, path.id, [last]);
  return pullNew(event, undoStep, pathOnLayer, last);
}

function start(event: ToolEvent, target: DrawTarget): PressOwner {
  const undoStep = History.begin(stepLabel(target.kind !== "mask"));
  const layer = layerOf(target);
  const [x, y] = at(invMat(Renderer.worldMatrix(layer, now())), pairOf(event));
  const path = addPath(target, layer, flat([corner(x, y)]), false);
  drawing = { layerId: layer.id, maskId: path.id, created: target.kind === "new" };
  Masks.setActive(layer.id, path.id, [0]);
  History.announce({ structure: true });
  return pullNew(event, undoStep, { layer, path }, 0);
}

/** Turns a corner into a smooth vertex, or the reverse. Dragging then pulls out its handles. */
function convert(event: ToolEvent, pathOnLayer: PathOnLayer, i: number): PressOwner {
  const { layer, path } = pathOnLayer;
  const undoStep = History.begin(stepLabel(Masks.isShapePath(layer, path)));
  const vertices = verts(pathNow(layer, path));
  const { x, y, ix, iy, ox, oy } = vertices[i]!;
  const isCorner = !ix && !iy && !ox && !oy;
  vertices[i] = isCorner ? smoothFrom(vertices, i, path.closed !== false) : corner(x, y);
  putPath(layer, path, flat(vertices));
  Masks.setActive(layer.id, path.id, [i]);
  return pullHandles(event, undoStep, pathOnLayer, i, (changedPath) => putPath(layer, path, changedPath));
}

function removeVertex({ layer, path }: PathOnLayer, i: number): void {
  const undoStep = History.begin(stepLabel(Masks.isShapePath(layer, path)));
  const rest = verts(pathNow(layer, path)).filter((_, k) => k !== i);
  Masks.state.sel = [];
  if (rest.length > 1) setTopology(layer, path, flat(rest));
  else removePath(layer, path);
  finish(undoStep);
}

/** Adds a vertex on a segment without changing the curve. */
function insertVertex({ layer, path }: PathOnLayer, { i, u }: PathHit): void {
  const undoStep = History.begin(stepLabel(Masks.isShapePath(layer, path)));
  const vertices = verts(pathNow(layer, path));
  const next = (i + 1) % vertices.length;
  const { v, a2, b2 } = split(vertices[i]!, vertices[next]!, u);
  Object.assign(vertices[i]!, a2);
  Object.assign(vertices[next]!, b2);
  vertices.splice(i + 1, 0, v);
  setTopology(layer, path, flat(vertices));
  Masks.setActive(layer.id, path.id, [i + 1]);
  finish(undoStep);
}

/**
 * Edits the vertices of the path that is chosen in the target layer. Returns false if the press didn't hit this path.
 */
function edit(event: ToolEvent, target: DrawTarget): boolean {
  if (target.kind === "new") return false;
  const { layer } = target;
  const path = Masks.getActive(layer);
  if (!path || (path.closed === false && !Masks.isShapePath(layer, path))) return false;
  const hit = pathHit(event, layer, path);
  if (!hit) return false;
  const pathOnLayer = { layer, path };
  if (hit.type === "seg") insertVertex(pathOnLayer, hit);
  else if (hit.type !== "vert") press = pressPath(event);
  else if (event.alt) press = convert(event, pathOnLayer, hit.i);
  else removeVertex(pathOnLayer, hit.i);
  return true;
}

function down(event: ToolEvent): void {
  press = null;
  if (event.button > 0) return;
  const pathOnLayer = inProgress();
  if (pathOnLayer) {
    press = goOn(event, pathOnLayer);
    return;
  }
  const target = drawTarget(event);
  if (target && !edit(event, target)) press = start(event, target);
}

function letGo(use: (owner: PressOwner) => void): void {
  const owner = press;
  press = null;
  if (owner) use(owner);
}

/** Deletes an unfinished path, and the layer and group created for it. */
function discard({ layer, path }: PathOnLayer, created: boolean): void {
  App.edit("Hủy đường vẽ", () => {
    removePath(layer, path);
    if (created && !Masks.shapePaths(layer).length) Project.removeLayers([layer.id]);
  });
}

/** Ends the drawing of a path and leaves the path open. Returns false if no path is being drawn. */
function finishDrawing(): boolean {
  const pathOnLayer = inProgress();
  if (!pathOnLayer) return false;
  const created = Boolean(drawing?.created);
  drawing = press = null;
  if (vertexCount(pathOnLayer.path.path) < 2) discard(pathOnLayer, created);
  History.announce({ structure: true });
  Renderer.request();
  Viewer.drawOverlay();
  return true;
}

export const penDrawing = (): boolean => !!inProgress();

const isPen = () => App.state.tool === "pen" && penDrawing();

/** Draws a line from the last vertex to the pointer, and a circle where a press would close the path. */
function drawGuide(ctx: CanvasRenderingContext2D, _viewer: ViewerApi): void {
  const layer = App.getSelectedLayer();
  if (!drawing || !hover || layer?.id !== drawing.layerId) return;
  const path = Masks.find(layer, drawing.maskId);
  if (path?.closed !== false) return;
  const vertices = verts(path.path);
  const m = toStage(layer, path);
  const point = ({ x, y }: Point) => at(m, [x, y]);
  ctx.strokeStyle = GUIDE_COLOR;
  ctx.lineWidth = 1.2;
  ctx.setLineDash([4, 4]);
  ctx.beginPath();
  ctx.moveTo(...point(vertices.at(-1)!));
  ctx.lineTo(hover.sx, hover.sy);
  ctx.stroke();
  if (!closes(hover, { layer, path })) return;
  ctx.setLineDash([]);
  ctx.beginPath();
  ctx.arc(...point(vertices[0]!), 10, 0, Math.PI * 2);
  ctx.stroke();
}

App.registerIcon(
  "pen",
  '<path d="M12 3l5 9-3 6h-4l-3-6z"/><path d="M12 3v8"/><circle cx="12" cy="12.5" r="1.5"/><path d="M9 21h6"/>',
);
tools.add({
  id: "pen",
  label: "Bút (hình / mặt nạ)",
  icon: "pen",
  shortcut: "G",
  group: "mask",
  order: 5,
  cursor: "crosshair",
  usesAlt: true,
  hint: "Bấm: đỉnh góc • kéo: đỉnh mượt • bấm đỉnh đầu: khép kín • Ctrl: sửa đỉnh • Alt+bấm đỉnh: đổi góc/mượt • Enter/Esc: kết thúc đường • giữ Space: kéo khung xem",
  onPointerDown: down,
  onPointerMove(event) {
    hover = event;
    press?.move?.(event);
  },
  onPointerUp: (event) => letGo((owner) => owner.up?.(event)),
  onCancel: (why) => letGo((owner) => owner.end?.(why)),
  onDeactivate() {
    drawing = press = hover = null;
  },
  drawOverlay: drawGuide,
});
commands.add({
  id: "mask.finishPath",
  label: "Kết thúc đường mặt nạ đang vẽ (giữ hở)",
  shortcut: "Enter",
  category: "Lớp",
  enabled: isPen,
  when: isPen,
  run: finishDrawing,
});
escapeHandlers.add({ id: "pen", order: 10, isUnderWay: isPen, run: () => isPen() && finishDrawing() });
