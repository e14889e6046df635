import { newBitmap, type Pen, penOf } from "../bitmap";

let pixel: Pen | null = null;

const hex2 = (v: number) => Math.round(v).toString(16).padStart(2, "0");

export const color = {
  /** Converts any CSS colour to red, green, blue and alpha (0 to 255). An invalid colour gives opaque black. */
  toRGBA(text: string): [number, number, number, number] {
    pixel ??= penOf(newBitmap(1, 1));
    pixel.clearRect(0, 0, 1, 1);
    pixel.fillStyle = "#000";
    pixel.fillStyle = text;
    pixel.fillRect(0, 0, 1, 1);
    const [r, g, b, a] = pixel.getImageData(0, 0, 1, 1).data;
    return [r, g, b, a];
  },

  toHex(r: number, g: number, b: number): string {
    return `#${hex2(r)}${hex2(g)}${hex2(b)}`;
  },
};
