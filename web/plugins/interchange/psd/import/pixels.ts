import { getCompositeCanvas, getLayerCanvas, getLayerMaskCanvas, type Layer as Node, type Psd } from "ag-psd";

type Canvas = HTMLCanvasElement;

const penOf = (canvas: Canvas) => canvas.getContext("2d", { willReadFrequently: true })!;

/** How much of each pixel a mask lets through: its own grey inside of its frame, one value outside. */
function coverage(mask: Canvas, { mask: record = {}, left = 0, top = 0 }: Node, { width, height }: Canvas) {
  const covers = new Uint8ClampedArray(width * height).fill(record.defaultColor === 255 ? 255 : 0);
  const grey = penOf(mask).getImageData(0, 0, mask.width, mask.height).data;
  const [dx, dy] = [(record.left ?? 0) - left, (record.top ?? 0) - top];
  for (let y = Math.max(0, -dy); y < mask.height && y + dy < height; y++) {
    for (let x = Math.max(0, -dx); x < mask.width && x + dx < width; x++) {
      covers[(y + dy) * width + x + dx] = grey[(y * mask.width + x) * 4]!;
    }
  }
  return covers;
}

function cutBy(mask: Canvas, node: Node, picture: Canvas): void {
  const pen = penOf(picture);
  const image = pen.getImageData(0, 0, picture.width, picture.height);
  const covers = coverage(mask, node, picture);
  for (let i = 0; i < covers.length; i++) image.data[i * 4 + 3]! *= covers[i]! / 255;
  pen.putImageData(image, 0, 0);
}

/** The pixels of a layer, its mask applied; undefined when it has none after all. */
export function pixelsOf(node: Node): Canvas | undefined {
  const picture = getLayerCanvas(node);
  if (!picture?.width || !picture.height) return undefined;
  if (!node.mask || node.mask.disabled) return picture;
  try {
    const mask = getLayerMaskCanvas(node);
    if (mask?.width) cutBy(mask, node, picture);
    return picture;
  } catch (error) {
    console.warn("[PSD] không áp được mặt nạ", error);
    return getLayerCanvas(node);
  }
}

export const compositeOf = (psd: Psd): Canvas | undefined => getCompositeCanvas(psd);
