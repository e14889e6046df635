export type GradeId = "brightness" | "contrast" | "exposure" | "saturation" | "hue" | "temperature" | "tint";

/** Strength of each correction: exposure in stops, hue in degrees, the others in percent. */
export type Grade = Record<GradeId, number>;

type Rgb = [number, number, number];

/**
 * Applies all corrections in order. Values are not clamped in between, so the whole correction is an affine function.
 */
function graded([red, green, blue]: Rgb, grade: Grade): Rgb {
  const warm = grade.temperature / 100;
  const tint = grade.tint / 100;
  let rgb: Rgb = [red + 0.35 * warm - 0.15 * tint, green + 0.35 * tint, blue - 0.35 * warm - 0.15 * tint];
  const each = (step: (x: number) => number) => {
    rgb = rgb.map(step) as Rgb;
  };
  each((x) => x * 2 ** grade.exposure);
  each((x) => (x - 0.5) * (1 + grade.contrast / 100) + 0.5);
  each((x) => x + grade.brightness / 100);
  if (grade.hue) rgb = hueRotated(rgb, (grade.hue * Math.PI) / 180);
  const luma = lumaOf(rgb);
  each((x) => luma + (x - luma) * (1 + grade.saturation / 100));
  return rgb;
}

const lumaOf = ([r, g, b]: Rgb): number => 0.299 * r + 0.587 * g + 0.114 * b;

/** Rotates the hue in the YIQ colour space of NTSC. */
function hueRotated([r, g, b]: Rgb, angle: number): Rgb {
  const y = lumaOf([r, g, b]);
  const i = 0.596 * r - 0.274 * g - 0.322 * b;
  const q = 0.211 * r - 0.523 * g + 0.312 * b;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const [i2, q2] = [i * cos - q * sin, i * sin + q * cos];
  return [y + 0.956 * i2 + 0.621 * q2, y - 0.272 * i2 - 0.647 * q2, y - 1.106 * i2 + 1.703 * q2];
}

const clamped = (x: number) => Math.min(1, Math.max(0, x));

export function applyRGB(r: number, g: number, b: number, grade: Grade): Rgb {
  return graded([r, g, b], grade).map(clamped) as Rgb;
}

/**
 * A colour correction as a matrix. Each new channel is r·m[0] + g·m[1] + b·m[2] + offset, where m is the channel's
 * row.
 */
export interface GradeMatrix {
  rows: [Rgb, Rgb, Rgb];
  offset: Rgb;
}

export function matrixOf(grade: Grade): GradeMatrix {
  const offset = graded([0, 0, 0], grade);
  const columns = [graded([1, 0, 0], grade), graded([0, 1, 0], grade), graded([0, 0, 1], grade)];
  const row = (i: number) => columns.map((column) => column[i]! - offset[i]!) as Rgb;
  return { rows: [row(0), row(1), row(2)], offset };
}

/** Rounds to a byte. */
const toByte = (x: number): number => (x <= 0 ? 0 : x >= 255 ? 255 : (x + 0.5) | 0);

/**
 * Corrects the colours of an image whose alpha isn't premultiplied. The alpha of `mask` is the strength for each
 * pixel. Without a mask, transparent pixels stay unchanged.
 */
export function gradePixels(data: Uint8ClampedArray, grade: Grade, mask?: Uint8ClampedArray | null): void {
  const { rows, offset } = matrixOf(grade);
  const [[rr, rg, rb], [gr, gg, gb], [br, bg, bb]] = rows;
  const [r0, g0, b0] = offset.map((x) => x * 255) as Rgb;
  const pixels = new Int32Array(data.buffer, data.byteOffset, data.length / 4);
  const weights = mask && new Int32Array(mask.buffer, mask.byteOffset, mask.length / 4);
  let lastPixel = 0;
  let result = 0;
  let isResultReusable = false;
  for (let i = 0; i < pixels.length; i++) {
    const pixel = pixels[i]!;
    const weight = weights ? weights[i]! >>> 24 : pixel >>> 24 && 255;
    if (!weight) continue;
    // Neighbouring pixels often have the same colour, so reuse the last result.
    if (!isResultReusable || pixel !== lastPixel || weight < 255) {
      const r = pixel & 255;
      const g = (pixel >>> 8) & 255;
      const b = (pixel >>> 16) & 255;
      let red = rr * r + rg * g + rb * b + r0;
      let green = gr * r + gg * g + gb * b + g0;
      let blue = br * r + bg * g + bb * b + b0;
      if (weight < 255) {
        const m = weight / 255;
        red = r * (1 - m) + clamped(red / 255) * 255 * m;
        green = g * (1 - m) + clamped(green / 255) * 255 * m;
        blue = b * (1 - m) + clamped(blue / 255) * 255 * m;
      }
      result = toByte(red) | (toByte(green) << 8) | (toByte(blue) << 16);
      lastPixel = pixel;
      isResultReusable = weight === 255;
    }
    pixels[i] = (pixel & ~0xffffff) | result;
  }
}
