/**
 * Detects edges in a picture and returns them as thin lines. Pictures are arrays with one value per pixel, row by
 * row.
 */

/**
 * Returns the brightness of each pixel: 0 is black, 255 is white. With `transparent`, every opaque pixel counts as
 * dark.
 */
export function greyOf(rgba: Uint8ClampedArray, transparent: boolean): Float32Array<ArrayBuffer> {
  const grey = new Float32Array(rgba.length / 4);
  for (let i = 0; i < grey.length; i++) {
    const at = 4 * i;
    const luma = 0.299 * rgba[at]! + 0.587 * rgba[at + 1]! + 0.114 * rgba[at + 2]!;
    grey[i] = transparent ? 255 - (rgba[at + 3]! / 255) * (255 - Math.min(0.35 * luma, 60)) : luma;
  }
  return grey;
}

const KERNEL = [1 / 16, 4 / 16, 6 / 16, 4 / 16, 1 / 16] as const;

/**
 * Blurs a picture in one direction. `step` is the distance in the array from one pixel of a line to the next, and
 * `next` the distance from one line to the next.
 */
function blurLines(
  from: Float32Array,
  to: Float32Array,
  [length, step]: readonly [number, number],
  [lines, next]: readonly [number, number],
): void {
  const [far, near, middle] = KERNEL;
  for (let line = 0; line < lines; line++) {
    const start = line * next;
    const end = start + (length - 1) * step;
    const at = (i: number) => from[Math.max(start, Math.min(i, end))]!;
    for (let i = start; i <= end; i += step) {
      to[i] =
        far * (at(i - 2 * step) + at(i + 2 * step)) +
        near * (at(i - step) + at(i + step)) +
        middle * from[i]!;
    }
  }
}

export function blur(grey: Float32Array, w: number, h: number): void {
  const rows = new Float32Array(grey.length);
  blurLines(grey, rows, [w, 1], [h, w]);
  blurLines(rows, grey, [h, w], [w, 1]);
}

interface Gradient {
  strength: Float32Array;
  /**
   * Direction across the edge: 0 is horizontal, 1 diagonal down to the right, 2 vertical, 3 diagonal down to the
   * left.
   */
  direction: Uint8Array;
}

function directionOf(gx: number, gy: number): number {
  const angle = (Math.atan2(gy, gx) * 180) / Math.PI;
  const half = angle < 0 ? angle + 180 : angle;
  if (half < 22.5 || half >= 157.5) return 0;
  if (half < 67.5) return 1;
  return half < 112.5 ? 2 : 3;
}

function gradientOf(grey: Float32Array, w: number, h: number): Gradient {
  const strength = new Float32Array(grey.length);
  const direction = new Uint8Array(grey.length);
  for (let y = 1; y < h - 1; y++) {
    for (let i = y * w + 1; i < (y + 1) * w - 1; i++) {
      const [nw, n, ne] = [grey[i - w - 1]!, grey[i - w]!, grey[i - w + 1]!];
      const [sw, s, se] = [grey[i + w - 1]!, grey[i + w]!, grey[i + w + 1]!];
      const gx = ne + 2 * grey[i + 1]! + se - nw - 2 * grey[i - 1]! - sw;
      const gy = sw + 2 * s + se - nw - 2 * n - ne;
      strength[i] = Math.sqrt(gx * gx + gy * gy);
      direction[i] = directionOf(gx, gy);
    }
  }
  return { strength, direction };
}

/** Minimum change of brightness that counts as an edge. Smaller changes are noise. */
const MIN_EDGE = 6;

/**
 * Finds the middle of each edge. The brightness changes more there than in the neighbouring pixels on both sides of
 * the edge.
 */
function edgeCentres({ strength, direction }: Gradient, w: number): { ridge: Float32Array; found: number[] } {
  const across = [1, w + 1, w, w - 1];
  const ridge = new Float32Array(strength.length);
  const found: number[] = [];
  for (let i = w + 1; i < strength.length - w - 1; i++) {
    const value = strength[i]!;
    if (value < MIN_EDGE) continue;
    const step = across[direction[i]!]!;
    if (value < strength[i - step]! || value < strength[i + step]!) continue;
    ridge[i] = value;
    found.push(value);
  }
  return { ridge, found };
}

/** Returns strong edges, and weaker ones that are connected to them. `detail` is from 0 to 100. */
export function edgesOf(grey: Float32Array, w: number, h: number, detail: number): Uint8Array {
  const edges = new Uint8Array(grey.length);
  const { ridge: edgeStrengths, found } = edgeCentres(gradientOf(grey, w, h), w);
  if (!found.length) return edges;
  const ranked = Float32Array.from(found).sort();
  const share = 0.1 + (0.4 * detail) / 100;
  const rank = Math.min(ranked.length - 1, Math.floor(ranked.length * (1 - share)));
  const minStrongEdge = Math.max(28 - 0.12 * detail, ranked[rank]!);
  const minWeakEdge = 0.45 * minStrongEdge;
  const open: number[] = [];
  for (let i = 0; i < edgeStrengths.length; i++) {
    if (edgeStrengths[i]! < minStrongEdge) continue;
    edges[i] = 1;
    open.push(i);
  }
  const around = [-w - 1, -w, -w + 1, -1, 1, w - 1, w, w + 1];
  for (let i = open.pop(); i !== undefined; i = open.pop()) {
    for (const step of around) {
      // On the picture's border, `edgeStrengths` is 0, and beyond the picture it is undefined. Neither counts as an
      // edge.
      const next = i + step;
      if (edges[next] || !(edgeStrengths[next]! >= minWeakEdge)) continue;
      edges[next] = 1;
      open.push(next);
    }
  }
  return edges;
}
