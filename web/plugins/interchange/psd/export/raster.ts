import type { Layer as Node } from "ag-psd";
import type { Composition, Layer, Matrix } from "../../../../core/records";
import { stateModifiers } from "../../../../core/registry";
import { Renderer } from "../../../../engine/renderer/api";
import { pack } from "./pack";

/** Drawn at full strength: its opacity goes to the document's layer. */
let strong: Layer | null = null;

stateModifiers.add({
  id: "psd-export",
  // After all that has a say in the opacity.
  order: 1000,
  changes: () => [],
  run(layer, _, state) {
    if (layer === strong) state.opacity = 1;
  },
});

/** Where a layer stands in the composition being written. */
export interface Place {
  comp: Composition;
  layers: Layer[];
  t: number;
  /** Pixels of this composition to those of the document. */
  matrix: Matrix;
}

type Bounds = Pick<Node, "left" | "top" | "right" | "bottom">;
const EMPTY: Bounds = { left: 0, top: 0, right: 0, bottom: 0 };

/** The smallest frame around everything that is visible at all; null without any. */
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

/** Draws layers one after the other on the same sheet of the document's size. */
export class Sheet {
  readonly #ctx: CanvasRenderingContext2D;

  constructor(width: number, height: number) {
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width, height });
    this.#ctx = canvas.getContext("2d", { willReadFrequently: true })!;
  }

  composite({ comp, layers, t }: Pick<Place, "comp" | "layers" | "t">): ImageData {
    Renderer.renderComp(this.#ctx, comp, layers, t);
    return this.#pixels();
  }

  /** The layer's own picture, cut to what is visible of it. */
  layer(layer: Layer, { comp, layers, t, matrix }: Place): Bounds & Pick<Node, "rawData"> {
    const ctx = this.#ctx;
    ctx.reset();
    ctx.setTransform(...matrix);
    strong = layer;
    try {
      Renderer.borrowing(() => Renderer.drawMatted(ctx, comp, layers, layer, t), ctx);
    } catch (error) {
      console.warn("[Xuất PSD] lỗi vẽ lớp", layer.name, error);
    } finally {
      strong = null;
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
