import type { ToolDef, ToolEvent } from "../../../../core/defs";
import type { Point } from "../../../../core/geometry";
import type { ViewerApi } from "../../../../core/ports";
import { PixelSel, type SelectionOp } from "../../selection-api";
import { strokeDashed } from "../outline/strokes";
import { hinted, opFrom, registerSelectionTool, rows } from "./options";

/** Maximum movement of a click, and distance between the vertices of a lasso, both in pixels of the screen. */
const MAX_CLICK_PX = 3;
const LASSO_STEP_PX = 2;
const MIN_LASSO_VERTICES = 3;

type Kind = "rect" | "ellipse" | "lasso";

interface Drag {
  op: SelectionOp;
  press: ToolEvent;
  points: Point[];
  current: Point;
  moved: boolean;
}

const pointOf = ({ x, y }: ToolEvent): Point => ({ x, y });

function draw(ctx: CanvasRenderingContext2D, viewer: ViewerApi, kind: Kind, { points, current }: Drag): void {
  const toScreen = (x: number, y: number) => viewer.compToScreen(x, y);
  const [{ x: x0, y: y0 }] = points as [Point];
  ctx.beginPath();
  if (kind === "ellipse") {
    // Compute the ellipse point by point, because it is skewed if the view or the layer is rotated.
    const middle = { x: (x0 + current.x) / 2, y: (y0 + current.y) / 2 };
    const [rx, ry] = [Math.abs(current.x - x0) / 2, Math.abs(current.y - y0) / 2];
    for (let turn = 0; turn < 2 * Math.PI; turn += Math.PI / 36) {
      const { x, y } = toScreen(middle.x + rx * Math.cos(turn), middle.y + ry * Math.sin(turn));
      ctx.lineTo(x, y);
    }
  } else {
    const rect = [
      [x0, y0],
      [current.x, y0],
      [current.x, current.y],
      [x0, current.y],
    ] as const;
    const line = kind === "rect" ? rect : [...points, current].map(({ x, y }) => [x, y] as const);
    for (const [px, py] of line) {
      const { x, y } = toScreen(px, py);
      ctx.lineTo(x, y);
    }
  }
  if (kind !== "lasso") ctx.closePath();
  strokeDashed(ctx);
}

function dragTool(kind: Kind): Partial<ToolDef> {
  let drag: Drag | null = null;

  const followPointer = (event: ToolEvent) => {
    if (!drag) return;
    const { press, points } = drag;
    drag.moved ||= Math.hypot(event.sx - press.sx, event.sy - press.sy) > MAX_CLICK_PX;
    drag.current = pointOf(event);
    const last = points.at(-1)!;
    const isFar = Math.hypot(event.x - last.x, event.y - last.y) * event.viewer.effZoom() > LASSO_STEP_PX;
    if (kind === "lasso" && isFar) points.push(drag.current);
    event.viewer.drawOverlay();
  };

  const finish = ({ op, moved, points, current }: Drag) => {
    const vertices = points.at(-1) === current ? points : [...points, current];
    if (!moved) {
      if (op === "replace") PixelSel.clear();
    } else if (kind !== "lasso") PixelSel.shapeSelect(kind, [points[0]!, current], op);
    else if (vertices.length >= MIN_LASSO_VERTICES) PixelSel.shapeSelect(kind, vertices, op);
  };

  return {
    onPointerDown(event) {
      if (event.button !== 0) return;
      const at = pointOf(event);
      drag = { op: opFrom(event), press: event, points: [at], current: at, moved: false };
    },
    onPointerMove: followPointer,
    onPointerUp(event) {
      followPointer(event);
      const done = drag;
      drag = null;
      if (done) finish(done);
    },
    onCancel(why) {
      const done = drag;
      drag = null;
      if (done?.moved && why === "interrupt") finish(done);
    },
    drawOverlay(ctx, viewer) {
      if (drag?.moved) draw(ctx, viewer, kind, drag);
    },
  };
}

registerSelectionTool({
  id: "sellasso",
  label: "Lasso (chọn vùng tự do)",
  shortcut: "Alt+L",
  order: 38.2,
  hint: hinted("Giữ chuột vẽ vòng quanh vùng cần chọn"),
  options: rows.common,
  ...dragTool("lasso"),
});
registerSelectionTool({
  id: "selrect",
  label: "Khung chọn chữ nhật",
  shortcut: "Alt+M",
  order: 38.3,
  hint: hinted("Kéo để chọn vùng chữ nhật • bấm không kéo = bỏ chọn"),
  options: rows.common,
  ...dragTool("rect"),
});
registerSelectionTool({
  id: "selellipse",
  label: "Khung chọn elip",
  shortcut: "Alt+Shift+M",
  order: 38.4,
  hint: hinted("Kéo để chọn vùng elip / tròn • bấm không kéo = bỏ chọn"),
  options: rows.common,
  ...dragTool("ellipse"),
});
