import type { LayerSize, Matrix } from "../../../core/records";
import type { UV } from "./geometry";

/** Of the frame. Around it lies one more ring of them, for what reaches beyond it. */
const FRAME_CELLS = 16;
const CELLS = FRAME_CELLS + 2;
const SIDE = CELLS + 1;

/** Empty pixels around the picture: its edge blends into them. */
export const BORDER = 2;

/** The corners of two triangles for each cell of the grid. */
export const TRIANGLES = new Uint16Array(
  Array.from({ length: CELLS * CELLS }, (_, cell) => {
    const a = Math.floor(cell / CELLS) * SIDE + (cell % CELLS);
    return [a, a + 1, a + SIDE + 1, a, a + SIDE + 1, a + SIDE];
  }).flat(),
);

/** A grid over a picture: x and y of its points, on the target and in the picture with its border. */
export interface Mesh {
  places: Float32Array;
  texels: Float32Array;
}

/** The coordinates of the grid's lines in the frame; the outer ones lie so far outside. */
const lines = (outside: number): number[] =>
  Array.from({ length: SIDE }, (_, i) => {
    if (i === 0) return -outside;
    return i === CELLS ? 1 + outside : (i - 1) / FRAME_CELLS;
  });

/** `toTarget` takes units of the layer to pixels of the target, `scale` to pixels of the picture. */
export function meshOf(
  map: (point: UV) => UV,
  { w, h, cx = 0, cy = 0, bleed = 0 }: LayerSize,
  [a, b, c, d, e, f]: Matrix,
  scale: number,
): Mesh {
  const places = new Float32Array(2 * SIDE * SIDE);
  const texels = new Float32Array(2 * SIDE * SIDE);
  const outside = bleed + 1 / scale;
  const columns = lines(outside / w);
  let at = 0;
  for (const v of lines(outside / h)) {
    for (const u of columns) {
      const [mu, mv] = map([u, v]);
      const [x, y] = [cx + (mu - 0.5) * w, cy + (mv - 0.5) * h];
      places[at] = a * x + c * y + e;
      texels[at++] = BORDER + (bleed + u * w) * scale;
      places[at] = b * x + d * y + f;
      texels[at++] = BORDER + (bleed + v * h) * scale;
    }
  }
  return { places, texels };
}

/** How many target pixels a pixel of the picture becomes where the mesh stretches it most. */
export function stretchOf({ places, texels }: Mesh): number {
  let most = 0;
  for (let point = 0; point < SIDE * SIDE - SIDE; point++) {
    if (point % SIDE === CELLS) continue;
    for (const next of [point + 1, point + SIDE]) {
      const length = (list: Float32Array) =>
        Math.hypot(list[2 * next]! - list[2 * point]!, list[2 * next + 1]! - list[2 * point + 1]!);
      most = Math.max(most, length(places) / length(texels));
    }
  }
  return most;
}

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The part of a target that the mesh touches; null when it lies outside. */
export function boxOf({ places }: Mesh, target: { width: number; height: number }): Box | null {
  const reach = (offset: number, length: number): [number, number] => {
    let [least, most] = [length, 0];
    for (let i = offset; i < places.length; i += 2) {
      least = Math.min(least, places[i]!);
      most = Math.max(most, places[i]!);
    }
    return [Math.max(0, Math.floor(least)), Math.min(length, Math.ceil(most))];
  };
  const [left, right] = reach(0, target.width);
  const [top, bottom] = reach(1, target.height);
  return right > left && bottom > top ? { left, top, width: right - left, height: bottom - top } : null;
}
