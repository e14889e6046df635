import {
  getCompositeCanvas,
  getLayerCanvas,
  getLayerMaskCanvas,
  type Layer as Node,
  type Psd,
  type RGB,
} from "ag-psd";
import type { Cut, Shape } from "./read";

type Canvas = HTMLCanvasElement;

/** Pixels of the document. */
interface Frame {
  left: number;
  top: number;
  width: number;
  height: number;
}

const penOf = (canvas: Canvas) => canvas.getContext("2d", { willReadFrequently: true })!;
const bytesOf = (canvas: Canvas) => penOf(canvas).getImageData(0, 0, canvas.width, canvas.height).data;

/** Takes one byte of each pixel of a canvas whose corner lies at `left` and `top`; the others stay. */
function take(
  covers: Uint8ClampedArray,
  frame: Frame,
  canvas: Canvas,
  left: number,
  top: number,
  byte: number,
) {
  const bytes = bytesOf(canvas);
  const [dx, dy] = [left - frame.left, top - frame.top];
  for (let y = Math.max(0, -dy); y < canvas.height && y + dy < frame.height; y++) {
    for (let x = Math.max(0, -dx); x < canvas.width && x + dx < frame.width; x++) {
      covers[(y + dy) * frame.width + x + dx] = bytes[(y * canvas.width + x) * 4 + byte]!;
    }
  }
}

/** How much of each pixel a mask lets through: its own grey inside of its frame, one value outside. */
function throughMask(node: Node, frame: Frame): Uint8ClampedArray | null {
  const { left = 0, top = 0, right = 0, bottom = 0, defaultColor } = node.mask!;
  const covers = new Uint8ClampedArray(frame.width * frame.height).fill(defaultColor === 255 ? 255 : 0);
  // One colour all over has no pixels.
  if (right <= left || bottom <= top) return covers;
  const mask = getLayerMaskCanvas(node);
  if (!mask?.width) return null;
  take(covers, frame, mask, left, top, 0);
  return covers;
}

/** How much there is of some pictures at each pixel. */
function within(shapes: readonly Shape[], frame: Frame): Uint8ClampedArray {
  const free = new Float32Array(frame.width * frame.height).fill(1);
  for (const { node, cuts, strength } of shapes) {
    const picture = getLayerCanvas(node);
    if (!picture?.width) continue;
    const covers = new Uint8ClampedArray(free.length);
    take(covers, frame, picture, node.left ?? 0, node.top ?? 0, 3);
    const passes = cuts.flatMap((cut) => passing(cut, frame) ?? []);
    for (let i = 0; i < free.length; i++) {
      let part = (covers[i]! / 255) * strength;
      for (const pass of passes) part *= pass[i]! / 255;
      free[i]! *= 1 - part;
    }
  }
  return Uint8ClampedArray.from(free, (part) => 255 * (1 - part));
}

/** Null for a mask that can't be read. */
function passing(cut: Cut, frame: Frame): Uint8ClampedArray | null {
  if ("shapes" in cut) return within(cut.shapes, frame);
  try {
    return throughMask(cut.mask, frame);
  } catch (error) {
    console.warn("[PSD] không áp được mặt nạ", error);
    return null;
  }
}

/** The reader leaves the numbers of colours in the place of red. */
function paint({ data }: ImageData, palette: readonly RGB[]): void {
  for (let i = 0; i < data.length; i += 4) {
    const { r, g, b } = palette[data[i]!] ?? { r: 0, g: 0, b: 0 };
    data[i] = r;
    data[i + 1] = g;
    data[i + 2] = b;
  }
}

/** The pixels of a layer with all that cuts it; undefined when it has none after all. */
export function pixelsOf({ node, cuts, strength }: Shape, palette?: readonly RGB[]): Canvas | undefined {
  const picture = getLayerCanvas(node);
  if (!picture?.width || !picture.height) return undefined;
  if (!cuts.length && strength === 1 && !palette) return picture;
  const { width, height } = picture;
  const frame = { left: node.left ?? 0, top: node.top ?? 0, width, height };
  const pen = penOf(picture);
  const image = pen.getImageData(0, 0, width, height);
  if (palette) paint(image, palette);
  const passes = cuts.flatMap((cut) => passing(cut, frame) ?? []);
  for (let i = 0; i < width * height; i++) {
    let part = strength;
    for (const pass of passes) part *= pass[i]! / 255;
    image.data[i * 4 + 3]! *= part;
  }
  pen.putImageData(image, 0, 0);
  return picture;
}

export const compositeOf = (psd: Psd): Canvas | undefined => getCompositeCanvas(psd);
