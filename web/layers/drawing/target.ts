import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { History } from "../../model/history/api";
import { shownClip } from "../../model/moment";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { Draw, type DrawApi, isPaintable, type PaintPress } from "./api";
import { hasPaintNear } from "./paint";

const active = (layer: Layer) => Renderer.isActive(layer, App.state.time);

/** Returns why none of the selected layers can be painted on; null if there is no reason. */
export function reasonNotToPaint(latestFirst: readonly Layer[]): string | null {
  const hidden = latestFirst.find((layer) => isPaintable(layer) && !layer.visible);
  if (hidden) return `Lớp "${hidden.name ?? ""}" đang ẩn — bật con mắt để vẽ / tẩy`;
  const locked = latestFirst.find((layer) => layer.type === "drawing" && layer.locked);
  return locked ? `Lớp vẽ "${locked.name ?? ""}" đang bị khóa` : null;
}

/**
 * Returns whether the drawing's saved picture has been loaded; if not, tells the user. A stroke on the still empty
 * bitmap would replace the whole saved picture.
 */
export function isPictureLoaded({ name, rt }: Layer): boolean {
  if (rt.loading) UI.toast(`Hình của lớp vẽ "${name}" đang tải — thử lại sau giây lát`, "warn");
  return !rt.loading;
}

/**
 * Returns the layer of the open composition on which the user has painted last. Strokes that were undone don't count.
 */
function lastPainted(): Layer | null {
  const step = History.undoStack.findLast(({ pixLayer }) => App.getLayer(pixLayer));
  return App.getLayer(step?.pixLayer);
}

/**
 * Returns the selected layer to which commands for a single drawing or picture apply. If several layers are
 * selected, this is the one in the timeline row on which the user has painted last, otherwise the first one.
 */
export function layerForCommands(): Layer | null {
  const selected = App.getSelectedLayers();
  const painted = lastPainted();
  return selected.find(({ row }) => painted && row === painted.row) ?? selected[0] ?? null;
}

/**
 * Returns the drawing that is visible at the playhead in the timeline row of the drawing `layer`; null if there is
 * none.
 */
function shownInRow(layer: Layer): Layer | null {
  const next = layer.type === "drawing" ? shownClip(layer) : null;
  return next?.type === "drawing" ? next : null;
}

/**
 * Returns the selected layers, the last one first. If a selected drawing isn't shown at the playhead, the result
 * contains the drawing that its timeline row shows there instead.
 */
function shownSelection(): Layer[] {
  const latestFirst = App.getSelectedLayers().reverse();
  return [...new Set(latestFirst.map((layer) => shownInRow(layer) ?? layer))];
}

/**
 * Selects the layer on which the user works now. If its timeline row is one of several selected rows, selects the
 * drawings that all these rows show at the playhead. The user may, for example, draw lines in one row and fill areas in
 * another by turns.
 */
export function selectShown(layer: Layer): void {
  if (App.state.selection.includes(layer.id)) return;
  const shown = shownSelection().reverse();
  App.setSelection((shown.includes(layer) ? shown : [layer]).map(({ id }) => id));
}

/**
 * Returns how far a point of the composition is from the box around the drawing's paint, in pixels of the
 * composition. Between the drawing's lines, the distance is 0.
 */
function distanceTo(drawing: Layer, at: Point): number {
  const box = Draw.painted(drawing);
  if (!box) return Number.POSITIVE_INFINITY;
  const { x, y } = Draw.toLocal(drawing, at.x, at.y);
  const beside = (v: number, low: number, high: number) => Math.max(low - v, 0, v - high);
  const distance =
    Math.hypot(beside(x, box.x0, box.x1), beside(y, box.y0, box.y1)) / Draw.sizeFor(drawing, 1);
  // A drawing that is scaled to zero has no distance.
  return Number.isNaN(distance) ? Number.POSITIVE_INFINITY : distance;
}

/**
 * Several layers are selected, and the user presses a tool that changes existing paint. Returns the layer to change:
 * the topmost drawing that the tool touches, or else the nearest one. Photos are only chosen if no drawing is selected:
 * they often fill the frame below the drawings, and would lose their pixels to an eraser that is pressed between or
 * beside the lines.
 */
function layerAt(layers: readonly Layer[], press: PaintPress): Layer {
  const drawings = layers.filter(({ type }) => type === "drawing");
  const isTouched = (layer: Layer) =>
    hasPaintNear(layer, Draw.toLocal(layer, press.x, press.y), Draw.sizeFor(layer, press.reach ?? 0.5));
  const touched = App.project.layers.find((layer) => drawings.includes(layer) && isTouched(layer));
  if (touched) return touched;
  const distances = drawings.map((drawing) => distanceTo(drawing, press));
  const nearest = drawings[distances.indexOf(Math.min(...distances))];
  const isSelected = (layer: Layer) => layers.includes(layer);
  return nearest ?? Renderer.hitTest(press.x, press.y, App.state.time, isSelected) ?? layers[0]!;
}

const create = (): Layer => App.edit("Tạo lớp vẽ", () => Project.addLayer("drawing", { within: true }));

/** Creates a drawing at the playhead. Called if the selected layer isn't shown there or can't be painted on. */
function createBeside(selected: Layer | undefined): Layer {
  if (selected?.type === "drawing")
    UI.toast("Đầu phát nằm ngoài lớp vẽ đã chọn → tạo lớp vẽ mới tại đây", "warn");
  return create();
}

export const target = {
  activeLayer(otherwise, at) {
    const latestFirst = shownSelection();
    const paintable = latestFirst.filter(
      (layer) => isPaintable(layer) && !layer.locked && layer.visible && active(layer),
    );
    const usable = at && paintable.length > 1 ? layerAt(paintable, at) : paintable[0];
    const reason = usable ? null : reasonNotToPaint(latestFirst);
    if (reason) {
      UI.toast(reason, "warn");
      return null;
    }
    const layer = usable ?? (otherwise ? otherwise() : createBeside(latestFirst.at(-1)));
    if (!layer) return null;
    if (usable) selectShown(usable);
    if (layer.type === "drawing") return isPictureLoaded(layer) ? layer : null;
    if (Draw.convertImage(layer)) return layer;
    return otherwise ? null : create();
  },
} satisfies Partial<DrawApi>;
