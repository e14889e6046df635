import {
  getCompositeCanvas,
  getLayerCanvas,
  getLayerMaskCanvas,
  type Layer as Node,
  type Psd,
  type RGB,
} from "ag-psd";
import type { Cut, MaskedLayer } from "./read";

type Canvas = HTMLCanvasElement;

/** A rectangle in pixels of the PSD document. */
interface Frame {
  left: number;
  top: number;
  width: number;
  height: number;
}

const penOf = (canvas: Canvas) => canvas.getContext("2d", { willReadFrequently: true })!;
const bytesOf = (canvas: Canvas) => penOf(canvas).getImageData(0, 0, canvas.width, canvas.height).data;

/**
 * Copies one colour channel of a canvas into `coverage`, which has one byte for each pixel of `frame`. `left` and
 * `top` give the canvas's position in the document. Pixels outside the canvas keep their values.
 */
function copyByte(
  coverage: Uint8ClampedArray,
  frame: Frame,
  canvas: Canvas,
  left: number,
  top: number,
  channel: number,
) {
  const bytes = bytesOf(canvas);
  const [dx, dy] = [left - frame.left, top - frame.top];
  for (let y = Math.max(0, -dy); y < canvas.height && y + dy < frame.height; y++) {
    for (let x = Math.max(0, -dx); x < canvas.width && x + dx < frame.width; x++) {
      coverage[(y + dy) * frame.width + x + dx] = bytes[(y * canvas.width + x) * 4 + channel]!;
    }
  }
}

/**
 * Returns how much of each pixel a layer mask lets through (0 to 255). Outside the mask's own rectangle, all pixels
 * have the same value.
 */
function maskCoverage(node: Node, frame: Frame): Uint8ClampedArray | null {
  const { left = 0, top = 0, right = 0, bottom = 0, defaultColor } = node.mask!;
  const coverage = new Uint8ClampedArray(frame.width * frame.height).fill(defaultColor === 255 ? 255 : 0);
  // If the mask's own rectangle is empty, the mask has the same value everywhere.
  if (right <= left || bottom <= top) return coverage;
  const mask = getLayerMaskCanvas(node);
  if (!mask?.width) return null;
  copyByte(coverage, frame, mask, left, top, 0);
  return coverage;
}

/** Returns the combined opacity of several PSD layers at each pixel (0 to 255). */
function shapeCoverage(shapes: readonly MaskedLayer[], frame: Frame): Uint8ClampedArray {
  const free = new Float32Array(frame.width * frame.height).fill(1);
  for (const { node, cuts, strength } of shapes) {
    const picture = getLayerCanvas(node);
    if (!picture?.width) continue;
    const coverage = new Uint8ClampedArray(free.length);
    copyByte(coverage, frame, picture, node.left ?? 0, node.top ?? 0, 3);
    const passes = cuts.flatMap((cut) => coverageOf(cut, frame) ?? []);
    for (let i = 0; i < free.length; i++) {
      let part = (coverage[i]! / 255) * strength;
      for (const pass of passes) part *= pass[i]! / 255;
      free[i]! *= 1 - part;
    }
  }
  return Uint8ClampedArray.from(free, (part) => 255 * (1 - part));
}

/** Returns how much of each pixel a mask or clipping lets through (0 to 255), or null if a mask can't be read. */
function coverageOf(cut: Cut, frame: Frame): Uint8ClampedArray | null {
  if ("shapes" in cut) return shapeCoverage(cut.shapes, frame);
  try {
    return maskCoverage(cut.mask, frame);
  } catch (error) {
    console.warn("[PSD] không áp được mặt nạ", error);
    return null;
  }
}

/** Replaces palette indices by colours. The PSD reader stores the index in the red channel. */
function applyPalette({ data }: ImageData, palette: readonly RGB[]): void {
  for (let i = 0; i < data.length; i += 4) {
    const { r, g, b } = palette[data[i]!] ?? { r: 0, g: 0, b: 0 };
    data[i] = r;
    data[i + 1] = g;
    data[i + 2] = b;
  }
}

/** Returns the pixels of a layer after all masks and clipping, or undefined if the layer has no pixels. */
export function pixelsOf(
  { node, cuts, strength }: MaskedLayer,
  palette?: readonly RGB[],
): Canvas | undefined {
  const picture = getLayerCanvas(node);
  if (!picture?.width || !picture.height) return undefined;
  if (!cuts.length && strength === 1 && !palette) return picture;
  const { width, height } = picture;
  const frame = { left: node.left ?? 0, top: node.top ?? 0, width, height };
  const pen = penOf(picture);
  const image = pen.getImageData(0, 0, width, height);
  if (palette) applyPalette(image, palette);
  const passes = cuts.flatMap((cut) => coverageOf(cut, frame) ?? []);
  for (let i = 0; i < width * height; i++) {
    let part = strength;
    for (const pass of passes) part *= pass[i]! / 255;
    image.data[i * 4 + 3]! *= part;
  }
  pen.putImageData(image, 0, 0);
  return picture;
}

export const compositeOf = (psd: Psd): Canvas | undefined => getCompositeCanvas(psd);
