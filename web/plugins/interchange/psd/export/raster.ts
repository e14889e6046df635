import type { Layer as Node } from "ag-psd";
import { App } from "../../../../core/app";
import { requireMemory } from "../../../../core/bitmap";
import type { Composition, Layer, Matrix } from "../../../../core/records";
import { stateModifiers } from "../../../../core/registry";
import { Renderer } from "../../../../engine/renderer/api";
import { pack } from "./pack";

/** The layer that is being drawn for export. It is drawn fully opaque, because the PSD layer stores its opacity. */
let drawnOpaque: Layer | null = null;

stateModifiers.add({
  id: "psd-export",
  // Runs after all other modifiers that change the opacity.
  order: 1000,
  changes: () => [],
  run(layer, _, state) {
    if (layer === drawnOpaque) state.opacity = 1;
  },
});

/** The composition that contains the exported layers, and how it is placed in the PSD document. */
export interface Place {
  comp: Composition;
  layers: Layer[];
  t: number;
  /** Transform from pixels of this composition to pixels of the PSD document. */
  matrix: Matrix;
}

type Bounds = Pick<Node, "left" | "top" | "right" | "bottom">;
const EMPTY: Bounds = { left: 0, top: 0, right: 0, bottom: 0 };

/** Returns the bounding box of all pixels that are not fully transparent, or null if there are none. */
export function visibleFrame({ data, width, height }: ImageData): Required<Bounds> | null {
  const pixels = new Uint32Array(data.buffer, data.byteOffset, width * height);
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      if (pixels[i]! >>> 24 === 0) continue;
      if (x < left) left = x;
      if (x >= right) right = x + 1;
      if (y < top) top = y;
      bottom = y + 1;
    }
  }
  return right ? { left, top, right, bottom } : null;
}

/** A canvas of the PSD document's size on which the layers are drawn one after another. */
export class LayerCanvas {
  readonly #ctx: CanvasRenderingContext2D;

  constructor(width: number, height: number) {
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width, height });
    this.#ctx = canvas.getContext("2d", { willReadFrequently: true })!;
    requireMemory(this.#ctx);
  }

  composite({ comp, layers, t }: Pick<Place, "comp" | "layers" | "t">): ImageData {
    Renderer.renderComp(this.#ctx, comp, layers, t);
    return this.#pixels();
  }

  /** Draws a layer alone and returns its visible part with its position. */
  layer(layer: Layer, { comp, layers, t, matrix }: Place): Bounds & Pick<Node, "rawData"> {
    const ctx = this.#ctx;
    ctx.reset();
    ctx.setTransform(...matrix);
    drawnOpaque = layer;
    try {
      Renderer.borrowing(() => {
        Renderer.drawMatted(ctx, comp, layers, layer, t);
        App.Whiteboard?.drawHandAbove(ctx, layer, t);
      }, ctx);
    } catch (error) {
      console.warn("[Xuất PSD] lỗi vẽ lớp", layer.name, error);
      Renderer.reportMissing("part", layer, error);
    } finally {
      drawnOpaque = null;
    }
    const image = this.#pixels();
    const frame = visibleFrame(image);
    if (!frame) return EMPTY;
    const { left, top, right, bottom } = frame;
    return { ...frame, rawData: pack(image, left, top, right - left, bottom - top) };
  }

  #pixels(): ImageData {
    const { width, height } = this.#ctx.canvas;
    return this.#ctx.getImageData(0, 0, width, height);
  }
}
