import { App } from "../../../core/app";
import type { Bitmap } from "../../../core/bitmap";
import type { Layer, LayerRuntime } from "../../../core/records";
import { commands } from "../../../core/registry";
import { bitmapSize } from "../../../core/resting";
import { Renderer } from "../../../engine/renderer/api";
import { onlyIfWhole, wholePicture } from "../../../engine/whole-picture";
import { Draw } from "../../../layers/drawing/api";
import { Project } from "../../../model/project/api";
import { shortestClip } from "../../../model/project/timing";
import { passRefsOn } from "../../../model/refs";
import { UI } from "../../../ui/api";
import { DrawingMerge, type DrawingMergeApi } from "../merge-drawings-api";
import { type Frame, frameAround } from "./frame";
import { strokesIn } from "./strokes";

const selectedDrawings = () => App.getSelectedLayers().filter(({ type }) => type === "drawing");

/** Draws the layers into a new bitmap, even if they aren't visible now. The first one is the lowest. */
function paint(layers: readonly Layer[], { x, y, w, h }: Frame, t: number): Bitmap {
  return wholePicture(w, h, (ctx) => {
    ctx.translate(-x, -y);
    for (const layer of layers) Renderer.drawLayer(ctx, layer, t);
  });
}

/** Creates the bitmap and the stroke log of the merged drawing. Must run before the original layers are removed. */
function contentOf(layers: readonly Layer[], frame: Frame, t: number): LayerRuntime {
  const strokeLog = layers.flatMap((layer) => strokesIn(frame, layer, t));
  // If the stroke log of one layer is incomplete, the merged log is marked as incomplete too. Further strokes are
  // then no longer recorded.
  const strokeTrunc = layers.some(({ rt }) => rt.strokeTrunc);
  return { canvas: paint(layers, frame, t), strokeLog, strokeTrunc };
}

function addMerged(layers: readonly Layer[], { x, y, w, h }: Frame, content: LayerRuntime): Layer {
  const top = layers.at(-1)!;
  const start = Math.min(...layers.map((layer) => layer.start));
  const merged = Project.addLayer("drawing", {
    start,
    dur: Math.max(shortestClip(), Math.max(...layers.map(Project.layerEnd)) - start),
    index: App.project.layers.indexOf(top),
    row: top.row,
    name: top.name,
    select: false,
  });
  Object.assign(merged, { data: { w, h }, pos: [x + w / 2, y + h / 2] });
  Object.assign(merged.rt, content);
  if (top.shy) merged.shy = true;
  if (top.locked) merged.locked = true;
  return merged;
}

/** Removes the layers that were merged, and the track mattes of other layers that refer to them. */
function removeMerged(layers: readonly Layer[]): void {
  const gone = new Set(layers.map(({ id }) => id));
  Project.removeLayers([...gone]);
  for (const layer of App.project.layers) if (gone.has(layer.matte?.src ?? "")) delete layer.matte;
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
    const { comp, layers: all } = App.project;
    const t = App.state.time;
    const layers = all.filter((layer) => drawings.includes(layer)).reverse();
    const bitmaps = layers.map((layer) => ({
      ...Renderer.layerSize(layer, t),
      world: Renderer.worldMatrix(layer, t),
    }));
    const frame = frameAround(bitmaps, comp, Draw.MAX_SIDE);
    const content = onlyIfWhole(() => contentOf(layers, frame, t));
    if (!content) return null;
    const merged = App.edit("Gộp layer vẽ", () => {
      const layer = addMerged(layers, frame, content);
      passRefsOn(new Map([[layers.at(-1)!.id, layer.id]]));
      removeMerged(layers);
      App.setSelection([layer.id]);
      return layer;
    });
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
