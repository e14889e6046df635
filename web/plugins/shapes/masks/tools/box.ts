import type { DragBreak, ToolEvent } from "../../../../core/defs";
import { at, invMat, pairOf } from "../../../../core/geometry";
import { tools } from "../../../../core/registry";
import { Renderer } from "../../../../engine/renderer/api";
import { History, type HistoryTx } from "../../../../model/history/api";
import { ellipse, type FlatPath, rect } from "../../../../model/path/bezier";
import { changedOnCanvas, endStep, now } from "../../../../tools/edited-layers";
import { type EditablePath, Masks } from "../../masks-api";
import { addPath, type DrawTarget, drawTarget, layerOf } from "./target";

/** Number of pixels that the pointer must move before a press becomes a drag. */
const MIN_DRAG_PX = 3;

type Box = [x0: number, y0: number, x1: number, y1: number];

/** Returns the box between the press and the pointer. Shift makes it square, and Ctrl centres it on the press. */
export function boxFrom(
  [ax, ay]: readonly [number, number],
  [x, y]: readonly [number, number],
  { shift, ctrl }: Pick<ToolEvent, "shift" | "ctrl">,
): Box {
  let [bx, by] = [x, y];
  if (shift) {
    const side = Math.max(Math.abs(x - ax), Math.abs(y - ay));
    bx = ax + (x < ax ? -side : side);
    by = ay + (y < ay ? -side : side);
  }
  return ctrl ? [2 * ax - bx, 2 * ay - by, bx, by] : [ax, ay, bx, by];
}

const ellipseIn = ([x0, y0, x1, y1]: Box): FlatPath =>
  ellipse((x0 + x1) / 2, (y0 + y1) / 2, Math.abs(x1 - x0) / 2, Math.abs(y1 - y0) / 2);

interface Drawing {
  tx: HistoryTx;
  path: EditablePath;
  /** Returns the outline that the tool draws for a position of the pointer. */
  outline(event: ToolEvent): FlatPath;
}

/**
 * Creates a tool that draws a path by dragging a box. Nothing is created until the pointer has moved. `shiftHint`
 * tells the user what the shape becomes while Shift is pressed, such as a square.
 */
function boxTool(
  id: string,
  label: string,
  icon: string,
  shortcut: string,
  order: number,
  shiftHint: string,
) {
  const make = id === "maskrect" ? (box: Box) => rect(...box) : ellipseIn;
  let press: { event: ToolEvent; target: DrawTarget } | null = null;
  let drawing: Drawing | null = null;

  const begin = ({ event, target }: NonNullable<typeof press>): Drawing => {
    const undoStep = History.begin(label);
    const layer = layerOf(target);
    const inverse = invMat(Renderer.worldMatrix(layer, now()));
    const start = at(inverse, pairOf(event));
    const path = addPath(target, layer, make([...start, ...start]), true);
    Masks.setActive(layer.id, path.id, []);
    return { tx: undoStep, path, outline: (now) => make(boxFrom(start, at(inverse, [now.x, now.y]), now)) };
  };
  const finish = (why?: DragBreak) => {
    const ended = drawing;
    press = drawing = null;
    if (!ended) return;
    endStep(ended.tx, why);
  };

  tools.add({
    id,
    label: `${label} (hình / mặt nạ)`,
    icon,
    shortcut,
    group: "mask",
    order,
    cursor: "crosshair",
    hint: `Kéo để tạo hình / mặt nạ (nút "Hình / Mặt nạ" trên thanh công cụ) • Shift: ${shiftHint} • Ctrl: từ tâm`,
    onPointerDown(event) {
      const target = event.button <= 0 ? drawTarget(event) : null;
      press = target && { event, target };
    },
    onPointerMove(event) {
      if (!press) return;
      const far = Math.hypot(event.sx - press.event.sx, event.sy - press.event.sy) >= MIN_DRAG_PX;
      if (far) drawing ??= begin(press);
      if (!drawing) return;
      drawing.path.path = drawing.outline(event);
      changedOnCanvas();
    },
    onPointerUp: () => finish(),
    onCancel: finish,
  });
}

boxTool("maskrect", "Chữ nhật", "rect", "Q", 6, "vuông");
boxTool("maskellipse", "Elip", "ellipse", "Shift+Q", 7, "tròn");
