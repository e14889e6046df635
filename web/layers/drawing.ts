import { App } from "../core/app";
import type { Layer, LayerData, LayerSize } from "../core/records";
import { pictureToSave, restorePicture } from "./drawing-picture";

/** A brush stroke that is not in the bitmap yet. */
export interface LiveStroke {
  /** Committed into the bitmap, or cancelled. */
  done: boolean;
  /** Draws the bitmap with its top left corner at (ox, oy), the stroke over it. */
  preview(ctx: CanvasRenderingContext2D, ox: number, oy: number): void;
}

declare module "../core/records" {
  interface LayerRuntime {
    stroke?: LiveStroke | null;
    /** Records of the strokes painted on the layer. */
    strokeLog?: unknown[];
  }
}

interface DrawingData extends LayerData {
  w: number;
  h: number;
  png?: string;
  strokes?: unknown[];
}

/** Browsers hold no larger canvas. */
const MAX_SIDE = 16_384;

/** The bitmap decides; the saved size stands in while there is none. */
function sizeOf(layer: Layer): LayerSize {
  const { canvas } = layer.rt;
  if (canvas?.width && canvas.height) return { w: canvas.width, h: canvas.height };
  const { w, h } = layer.data as DrawingData;
  return { w, h };
}

App.registerLayerType({
  id: "drawing",
  label: "Lớp vẽ",
  icon: "draw",
  color: "#c46b6b",
  creatable: true,
  defaultDuration: 3,
  shortcut: "Alt+N",
  properties: [
    { type: "button", label: "Xóa toàn bộ nét vẽ", run: () => void App.runCommand("drawing.clear") },
  ],

  create(layer) {
    const { comp, layers } = App.project;
    const others = layers.filter((one) => one.type === "drawing" && one !== layer);
    layer.name = `Lớp vẽ ${others.length + 1}`;
    layer.data = { w: comp.width, h: comp.height };
  },

  init(layer) {
    if (layer.rt.canvas) return;
    const { w, h, png, strokes } = layer.data as DrawingData;
    const canvas = document.createElement("canvas");
    const { width, height } = App.project.comp;
    // A bitmap without pixels, or with too many, could neither be drawn nor saved.
    canvas.width = App.util.clamp(Number(w) || width, 1, MAX_SIDE);
    canvas.height = App.util.clamp(Number(h) || height, 1, MAX_SIDE);
    layer.rt.canvas = canvas;
    if (strokes) layer.rt.strokeLog = strokes;
    delete layer.data.strokes;
    delete layer.data.png;
    if (png) restorePicture(layer, String(png));
  },

  serialize(layer) {
    const { png: _png, strokes: _strokes, ...kept } = layer.data as DrawingData;
    const { strokeLog } = layer.rt;
    // The size of the bitmap, not the one noted last: loading into a smaller bitmap would cut the picture.
    const saved: DrawingData = { ...App.util.clone(kept), ...sizeOf(layer), png: pictureToSave(layer.rt) };
    if (strokeLog?.length) saved.strokes = App.util.clone(strokeLog);
    return saved;
  },

  onDuplicate(source, copy) {
    const { canvas, strokeLog, savedPicture } = source.rt;
    const target = copy.rt.canvas!;
    target.width = canvas!.width;
    target.height = canvas!.height;
    target.getContext("2d")!.drawImage(canvas!, 0, 0);
    if (strokeLog) copy.rt.strokeLog = App.util.clone(strokeLog);
    if (savedPicture) restorePicture(copy, savedPicture, false);
  },

  whenReady: (layer) => layer.rt.loading ?? null,
  getSize: sizeOf,
  picture: (layer) => layer.rt.canvas ?? null,

  draw(ctx, { rt }, _t, { w, h }) {
    if (rt.stroke && !rt.stroke.done) rt.stroke.preview(ctx, -w / 2, -h / 2);
    else ctx.drawImage(rt.canvas!, -w / 2, -h / 2);
  },
});
