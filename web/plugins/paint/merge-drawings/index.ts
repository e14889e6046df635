import { App } from "../../../core/app";
import type { Bitmap } from "../../../core/bitmap";
import { paintedRegion } from "../../../core/painted-region";
import type { Layer, LayerRuntime } from "../../../core/records";
import { commands } from "../../../core/registry";
import { bitmapSize } from "../../../core/resting";
import { Renderer } from "../../../engine/renderer/api";
import { onlyIfWhole, wholePicture } from "../../../engine/whole-picture";
import { Draw } from "../../../layers/drawing/api";
import { Project } from "../../../model/project/api";
import { replaceLayers } from "../../../model/project/carriers";
import { placeAt } from "../../../model/project/hanging";
import { shortestClip } from "../../../model/project/timing";
import { UI } from "../../../ui/api";
import { DrawingMerge, type DrawingMergeApi } from "../merge-drawings-api";
import { type Frame, frameAround } from "./frame";
import { fitsInto, leaveAdjustments, type Originals, originalsOf } from "./originals";
import { strokesIn } from "./strokes";

const selectedDrawings = () => App.getSelectedLayers().filter(({ type }) => type === "drawing");

/**
 * Draws copies of the original drawings (`looks`) into a new bitmap, the lowest one first. Drawings that aren't visible
 * now are included.
 */
function paint({ looks, all }: Originals, { x, y, w, h }: Frame, t: number): Bitmap {
  const { comp } = App.project;
  return wholePicture(w, h, (ctx) => {
    ctx.translate(-x, -y);
    for (const layer of looks) Renderer.drawAlone(ctx, comp, all, layer, t);
  });
}

/** Creates the bitmap and the stroke log of the merged drawing. Must run before the original layers are removed. */
function contentOf(originals: Originals, frame: Frame, t: number): LayerRuntime {
  const strokeLog = originals.looks.flatMap((layer) => strokesIn(frame, layer, t));
  // If the stroke log of one layer is incomplete, the merged log is marked as incomplete too. Further strokes are
  // then no longer recorded.
  const strokeTrunc = originals.layers.some(({ rt }) => rt.strokeTrunc);
  return { canvas: paint(originals, frame, t), strokeLog, strokeTrunc };
}

/**
 * Returns the part of the drawing that must be inside the merged bitmap: the whole layer, or only its painted part if
 * `isTight` is true.
 */
function neededPart(layer: Layer, t: number, isTight: boolean) {
  const { w, h } = Renderer.layerSize(layer, t);
  const whole = { x0: 0, y0: 0, x1: w, y1: h };
  // A deformed picture can reach beyond its painted part, so the whole layer is needed.
  const { x0, y0, x1, y1 } = (isTight && Renderer.isPlain(layer, t) && Draw.painted(layer)) || whole;
  const part = { x0: x0 - w / 2, y0: y0 - h / 2, x1: x1 - w / 2, y1: y1 - h / 2 };
  return { ...part, world: Renderer.worldMatrix(layer, t) };
}

function frameOf(layers: readonly Layer[], t: number): Frame {
  const { comp } = App.project;
  const frameWith = (isTight: boolean, maxSide: number) =>
    frameAround(
      layers.map((layer) => neededPart(layer, t, isTight)),
      comp,
      maxSide,
    );
  const { w, h } = frameWith(false, Number.POSITIVE_INFINITY);
  return frameWith(Math.max(w, h) > Draw.MAX_SIDE, Draw.MAX_SIDE);
}

function addMerged(originals: Originals, { x, y, w, h }: Frame, content: LayerRuntime, t: number): Layer {
  const { layers } = originals;
  const top = layers.at(-1)!;
  const start = Math.min(...layers.map((layer) => layer.start));
  const merged = Project.addLayer("drawing", {
    start,
    dur: Math.max(shortestClip(), Math.max(...layers.map(Project.layerEnd)) - start),
    index: App.project.layers.indexOf(top),
    row: fitsInto(top.row, originals) ? top.row : undefined,
    name: top.name,
    select: false,
  });
  Object.assign(merged, { data: { w, h }, pos: [x + w / 2, y + h / 2] });
  Object.assign(merged.rt, content);
  if (top.shy) merged.shy = true;
  if (top.locked) merged.locked = true;
  // The timeline row may have a parent that moves the new drawing. Put the drawing back in its place.
  placeAt(merged, [1, 0, 0, 1, x + w / 2, y + h / 2], t);
  return merged;
}

/** Removes the layers that were merged, and the track mattes of other layers that refer to them. */
function removeOriginals(layers: readonly Layer[]): void {
  const removedIds = new Set(layers.map(({ id }) => id));
  leaveAdjustments(layers);
  Project.removeLayers([...removedIds]);
  for (const layer of App.project.layers) if (removedIds.has(layer.matte?.src ?? "")) delete layer.matte;
}

/**
 * Replaces the original drawings by one new drawing, whose bitmap and stroke log are in `content`. Layers that had an
 * original drawing as their parent or matte don't get the new one instead (`followers`).
 */
function replaceByMerged(originals: Originals, frame: Frame, content: LayerRuntime, t: number): Layer {
  const { layers, matte } = originals;
  const make = () => {
    const merged = addMerged(originals, frame, content, t);
    removeOriginals(layers);
    return merged;
  };
  const merged = replaceLayers(layers, make, t, { followers: false });
  if (matte) merged.matte = matte;
  else delete merged.matte;
  App.setSelection([merged.id]);
  return merged;
}

function isEmpty(bitmap: Bitmap): boolean {
  try {
    return !paintedRegion((pen) => pen.drawImage(bitmap, 0, 0), bitmap.width, bitmap.height);
  } catch {
    // Reading the pixels needs much memory. If there isn't enough, assume that something is painted.
    return false;
  }
}

const members: DrawingMergeApi = {
  can: (layers = selectedDrawings()) =>
    layers.length > 1 &&
    layers.every((layer) => App.project.layers.includes(layer) && bitmapSize(layer.rt) && !layer.rt.loading),

  merge(given = App.getSelectedLayers()) {
    const drawings = given.filter(({ type }) => type === "drawing");
    if (!DrawingMerge.can(drawings)) {
      UI.toast("Chọn từ 2 lớp vẽ trở lên (cùng bố cục) để gộp", "warn");
      return null;
    }
    Draw.finish();
    const t = App.state.time;
    const layers = App.project.layers.filter((layer) => drawings.includes(layer)).reverse();
    const originals = originalsOf(layers, t);
    const frame = frameOf(layers, t);
    const content = onlyIfWhole(() => contentOf(originals, frame, t));
    if (!content) return null;
    if (isEmpty(content.canvas!)) {
      UI.toast("Không gộp: các lớp vẽ đã chọn không có nét nào nhìn thấy được", "warn");
      return null;
    }
    const merged = App.edit("Gộp layer vẽ", () => replaceByMerged(originals, frame, content, t));
    App.emit("layer:pixels", { id: merged.id });
    Renderer.request();
    UI.toast(`Đã gộp ${layers.length} lớp vẽ thành "${merged.name}"`);
    return merged;
  },
};
Object.assign(DrawingMerge, members);

commands.add({
  id: "layer.mergeDrawing",
  menu: ["layer", 24.7],
  label: "Gộp layer vẽ",
  category: "Lớp",
  contexts: ["layer"],
  layerMenu: ["nesting", 20],
  enabled: () => DrawingMerge.can(),
  run: () => DrawingMerge.merge(),
});
