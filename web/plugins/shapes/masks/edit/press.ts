import { App } from "../../../../core/app";
import type { DragBreak, PressOwner, ToolEvent } from "../../../../core/defs";
import { at, invMat, type Point, pairOf, pointAt } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { presses } from "../../../../core/registry";
import { Renderer } from "../../../../engine/renderer/api";
import { History } from "../../../../model/history/api";
import { type FlatPath, transformed } from "../../../../model/path/bezier";
import { boundsOf, flatten } from "../../../../model/path/polyline";
import { pick, selectedKinds } from "../../../../shell/commands/targets";
import { editable, endStep, now } from "../../../../tools/edited-layers";
import { isMiddleOfSmall, MAX_CLICK_PX } from "../../../../tools/grip";
import { type EditablePath, Masks } from "../../masks-api";
import { hitPath, PATH_REACH_PX, type PathHit } from "./hit";
import { pathNow, putPath, toStage } from "./paths";
import { draggedPath } from "./pull";

let dragging = false;

/** Returns the corners of a path's bounding box in the viewer. */
function frameOf(flat: FlatPath, matrix: Matrix): Point[] {
  const { x0, y0, x1, y1 } = boundsOf(flatten(flat, true)) ?? { x0: 0, y0: 0, x1: 0, y1: 0 };
  return [pointAt(matrix, x0, y0), pointAt(matrix, x1, y0), pointAt(matrix, x1, y1), pointAt(matrix, x0, y1)];
}

/**
 * Returns the part of a path under the pointer. Handles are only considered for the path that is being edited. With
 * the selection tool, the middle of a very small path doesn't count, because a press there moves the layer.
 */
export function pathHit(event: ToolEvent, layer: Layer, path: EditablePath): PathHit | null {
  const [flat, matrix] = [pathNow(layer, path), toStage(layer, path)];
  const movesLayer = isMiddleOfSmall(frameOf(flat, matrix), { x: event.sx, y: event.sy }, PATH_REACH_PX);
  if (movesLayer && App.state.tool === "select") return null;
  const shown = transformed(flat, matrix);
  const selectedVertices = path === Masks.getActive(layer) ? Masks.state.sel : [];
  return hitPath(shown, path.closed !== false, selectedVertices, event.sx, event.sy);
}

/** Returns the indexes of the vertices that are selected after a press on a path. */
function selectionAfterPress({ type, i }: PathHit, count: number, toggles: boolean): number[] {
  const { sel } = Masks.state;
  if (type === "seg") return [i, (i + 1) % count];
  if (type !== "vert") return sel;
  if (!toggles) return sel.includes(i) ? sel : [i];
  return sel.includes(i) ? sel.filter((one) => one !== i) : [...sel, i];
}

function drag(start: ToolEvent, layer: Layer, path: EditablePath, hit: PathHit): PressOwner {
  const undoStep = History.begin("Sửa mặt nạ");
  const base = pathNow(layer, path);
  const inverse = invMat(Masks.matrix(layer, path, now()));
  const [x0, y0] = at(inverse, pairOf(start));
  let moved = false;
  dragging = true;
  const finish = (why?: DragBreak) => {
    dragging = false;
    endStep(undoStep, why);
  };
  return {
    move(event) {
      moved ||= Math.hypot(event.sx - start.sx, event.sy - start.sy) >= MAX_CLICK_PX;
      if (!moved) return;
      const [x, y] = at(inverse, pairOf(event));
      putPath(layer, path, draggedPath(base, hit, Masks.state.sel, x - x0, y - y0, event.shift));
    },
    up: () => finish(),
    end: finish,
  };
}

/** Returns the layer whose paths can be edited in the viewer now. */
function editedLayer(): Layer | null {
  const [layer, other] = App.getSelectedLayers();
  return !other && editable(layer) && Renderer.isActive(layer, now()) ? layer : null;
}

/**
 * Returns the path that a press would affect. The path that is being edited comes first, then the others from top to
 * bottom.
 */
function pressedPath(event: ToolEvent): { layer: Layer; path: EditablePath; hit: PathHit } | null {
  const layer = editedLayer();
  if (!layer) return null;
  const active = Masks.getActive(layer);
  const others = [...Masks.editables(layer)].reverse().filter((path) => path !== active);
  for (const path of active ? [active, ...others] : others) {
    const hit = pathHit(event, layer, path);
    if (hit) return { layer, path, hit };
  }
  return null;
}

export function holdsVertex(event: ToolEvent): boolean {
  const layer = editedLayer();
  const path = Masks.getActive(layer);
  const hit = layer && path && pathHit(event, layer, path);
  return Boolean(hit) && hit?.type !== "seg";
}

export function pressPath(event: ToolEvent): PressOwner | null {
  const found = pressedPath(event);
  if (!found) return null;
  pick("path-vertices");
  const { layer, path, hit } = found;
  if (path !== Masks.getActive(layer)) {
    Masks.setActive(layer.id, path.id, hit.type === "vert" ? [hit.i] : []);
    History.announce({ structure: true });
    return {};
  }
  const count = pathNow(layer, path).length / 6;
  Masks.state.picked = true;
  Masks.state.sel = selectionAfterPress(hit, count, event.shift);
  return drag(event, layer, path, hit);
}

/**
 * Whether a press edits an existing path. With the pen, this needs Ctrl, because a normal press draws new vertices.
 * With the tools for rectangular and elliptical masks, the press must hit a visible vertex.
 */
function editsPaths(event: ToolEvent): boolean {
  if (event.button > 0) return false;
  if (App.state.tool === "select") return true;
  return App.state.tool === "pen" ? event.ctrl : holdsVertex(event);
}

presses.add({
  id: "path-vertices",
  order: 40,
  tools: ["select", "pen", "maskrect", "maskellipse"],
  press(event) {
    const owner = editsPaths(event) ? pressPath(event) : null;
    // The press hits no vertex or edge of a path, so it can only move a whole shape or layer. Keys such as Delete
    // must then no longer act on selected vertices.
    if (!owner && !event.button && App.state.tool === "select") selectedKinds.get("path-vertices")!.leave();
    return owner;
  },
  hover(event) {
    if (!editsPaths(event) || !pressedPath(event)) return false;
    event.viewer.setCursor("pointer");
    return true;
  },
});

export const isDragging = () => dragging;
