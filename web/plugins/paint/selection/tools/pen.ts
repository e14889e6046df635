import { App } from "../../../../core/app";
import type { ToolEvent } from "../../../../core/defs";
import type { Point } from "../../../../core/geometry";
import type { ViewerApi } from "../../../../core/ports";
import { corner, flat, type PathVertex, trace } from "../../../../model/path/bezier";
import { Viewer } from "../../../../panels/viewer/api";
import { PixelSel, type PixelSelApi, type SelectionPath } from "../../selection-api";
import { DARK, LIGHT, strokeLined } from "../outline/strokes";
import { button, registerSelectionTool, rows } from "./options";

/**
 * Maximum distance at which a press hits a vertex, and minimum movement that pulls out a vertex's handles, in pixels
 * of the screen.
 */
const HIT_REACH_PX = 7;
const MIN_PULL_PX = 2;
/** Minimum number of vertices of a path that encloses an area. */
export const MIN_AREA_VERTICES = 3;
const FIRST_VERTEX_COLOR = "#ffd45c";

/** A drag of a vertex of the selection path, or of the handles of a vertex. */
interface VertexDrag {
  vertex: PathVertex;
  /** What the drag changes: "move" drags the vertex, the other modes drag its handles. */
  mode: "new" | "close" | "move" | "handle";
  /** Distance from the pressed point to the vertex. */
  dx: number;
  dy: number;
  /** The selection path before the press. */
  before: SelectionPath;
}

const path: SelectionPath = { pts: [], closed: false };
let vertexDrag: VertexDrag | null = null;

const onScreen = (viewer: ViewerApi, { x, y }: Point) => viewer.compToScreen(x, y);

function hitVertex({ viewer, sx, sy }: ToolEvent): PathVertex | undefined {
  return path.pts.find((vertex) => {
    const at = onScreen(viewer, vertex);
    return Math.hypot(at.x - sx, at.y - sy) <= HIT_REACH_PX;
  });
}

function pressed(event: ToolEvent): VertexDrag {
  const { x, y } = event;
  const hit = hitVertex(event);
  const before = structuredClone(path);
  const dragOf = (vertex: PathVertex, mode: VertexDrag["mode"]): VertexDrag => ({
    vertex,
    mode,
    dx: vertex.x - x,
    dy: vertex.y - y,
    before,
  });
  if (hit && event.ctrl) return dragOf(hit, "move");
  if (hit && event.alt) return dragOf(hit, "handle");
  if (hit === path.pts[0] && hit && !path.closed && path.pts.length >= MIN_AREA_VERTICES) {
    path.closed = true;
    return dragOf(hit, "close");
  }
  if (path.closed) Object.assign(path, { pts: [], closed: false });
  const vertex = corner(x, y);
  path.pts.push(vertex);
  return dragOf(vertex, "new");
}

function drag({ vertex, mode, dx, dy }: VertexDrag, { x, y, shift, viewer }: ToolEvent): void {
  if (mode === "move") {
    Object.assign(vertex, { x: x + dx, y: y + dy });
    return;
  }
  const [ox, oy] = [x - vertex.x, y - vertex.y];
  if (Math.hypot(ox, oy) * viewer.effZoom() < MIN_PULL_PX) return;
  Object.assign(vertex, { ox, oy });
  const movesOneHandle = mode === "handle" && shift;
  if (!movesOneHandle) Object.assign(vertex, { ix: -ox, iy: -oy });
}

/**
 * Converts a vertex of the path from the composition into pixels of the screen. Its handles are rotated and scaled
 * like the view.
 */
function toScreenVertex(viewer: ViewerApi, vertex: PathVertex): PathVertex {
  const at = onScreen(viewer, vertex);
  const end = (dx: number, dy: number) => {
    const { x, y } = viewer.compToScreen(vertex.x + dx, vertex.y + dy);
    return [x - at.x, y - at.y] as const;
  };
  const [ix, iy] = end(vertex.ix, vertex.iy);
  const [ox, oy] = end(vertex.ox, vertex.oy);
  return { ...at, ix, iy, ox, oy };
}

/** Draws the curve that a click at the pointer would add to the selection path. */
function drawPreview(ctx: CanvasRenderingContext2D, { x, y, ox, oy }: PathVertex, to: Point): void {
  ctx.beginPath();
  ctx.moveTo(x, y);
  ctx.bezierCurveTo(x + ox, y + oy, to.x, to.y, to.x, to.y);
  ctx.setLineDash([4, 3]);
  strokeLined(ctx);
  ctx.setLineDash([]);
}

function drawHandles(ctx: CanvasRenderingContext2D, { x, y, ix, iy, ox, oy }: PathVertex): void {
  if (!ix && !iy && !ox && !oy) return;
  ctx.beginPath();
  ctx.moveTo(x + ix, y + iy);
  ctx.lineTo(x, y);
  ctx.lineTo(x + ox, y + oy);
  strokeLined(ctx);
  ctx.fillStyle = LIGHT;
  for (const [dx, dy] of [
    [ix, iy],
    [ox, oy],
  ] as const) {
    ctx.beginPath();
    ctx.arc(x + dx, y + dy, 2.5, 0, Math.PI * 2);
    ctx.fill();
  }
}

function draw(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  const vertices = path.pts.map((vertex) => toScreenVertex(viewer, vertex));
  const last = vertices.at(-1);
  if (!last) return;
  trace(ctx, flat(vertices), path.closed);
  strokeLined(ctx);
  if (!path.closed && !vertexDrag && viewer.mouse) drawPreview(ctx, last, onScreen(viewer, viewer.mouse));
  for (const vertex of vertices) drawHandles(ctx, vertex);
  ctx.strokeStyle = DARK;
  ctx.lineWidth = 1;
  for (const [i, { x, y }] of vertices.entries()) {
    ctx.fillStyle = i === 0 && !path.closed ? FIRST_VERTEX_COLOR : "#fff";
    ctx.fillRect(x - 3.5, y - 3.5, 7, 7);
    ctx.strokeRect(x - 3.5, y - 3.5, 7, 7);
  }
}

export const pen = {
  penPath: () => path,

  penClear() {
    Object.assign(path, { pts: [], closed: false });
    vertexDrag = null;
    Viewer.drawOverlay();
  },
} satisfies Partial<PixelSelApi>;

App.on("project:changed", ({ reset }) => {
  if (reset && path.pts.length) PixelSel.penClear();
});

const endVertexDrag = () => {
  vertexDrag = null;
  Viewer.drawOverlay();
};

registerSelectionTool({
  id: "selpen",
  label: "Bút chọn vùng (đường Bezier → vùng chọn)",
  shortcut: "Alt+B",
  order: 38.5,
  hint: "Bấm: đỉnh góc • bấm-kéo: đỉnh mượt (tay nắm) • bấm đỉnh đầu: khép kín • Ctrl+kéo đỉnh: dời đỉnh • Alt+kéo đỉnh: kéo tay nắm • Ctrl+Enter: thành vùng chọn (Shift+Ctrl+Enter: cộng, Alt+Ctrl+Enter: trừ) • Esc: xóa đường",
  options: [
    button("Chuyển đường thành vùng chọn (Ctrl+Enter)", "sel.fromPath"),
    button("Cộng vào vùng chọn (Shift+Ctrl+Enter)", "sel.fromPathAdd"),
    button("Trừ khỏi vùng chọn (Alt+Ctrl+Enter)", "sel.fromPathSub"),
    { type: "button", label: "Xóa đường đang vẽ (Esc)", run: () => PixelSel.penClear() },
    ...rows.common,
  ],
  onPointerDown(event) {
    if (event.button !== 0) return;
    vertexDrag = pressed(event);
    event.viewer.drawOverlay();
  },
  onPointerMove(event) {
    if (vertexDrag) drag(vertexDrag, event);
    event.viewer.drawOverlay();
  },
  onPointerUp: endVertexDrag,
  onCancel(why) {
    if (why === "cancel" && vertexDrag) Object.assign(path, vertexDrag.before);
    endVertexDrag();
  },
  drawOverlay: draw,
});
