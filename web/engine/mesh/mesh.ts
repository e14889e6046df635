import type { Matrix } from "../../core/records";

/**
 * Width of the transparent border around each picture that is deformed by a mesh of triangles. The mesh includes this
 * border, so that the edges of the deformed picture are smooth.
 */
const MARGIN = 8;

/**
 * Number of transparent pixels that are drawn around a picture before it is deformed. This is a bit more than
 * `MARGIN`, so that the mesh never reaches beyond the drawn pixels.
 */
export const BORDER = MARGIN + 2;

/**
 * A transparent strip along one outer edge of the picture. It makes this edge smooth when the picture is deformed.
 * `from` and `to`: indices of the mesh corners at the ends of the edge.
 */
interface Strip {
  from: number;
  to: number;
  /** Index of the third corner of the mesh triangle that has the corners `from` and `to`. */
  inner: number;
  /** The point of the edge that is closest to the corner `inner`: 0 is the corner `from`, 1 the corner `to`. */
  closestToInner: number;
  /**
   * Width of the transparent strip, as a fraction of the distance between the picture's edge and the corner `inner`.
   */
  width: number;
}

/** A mesh of triangles that deforms a picture. Corners are stored as two numbers each. */
export class Mesh {
  /**
   * Where the corners of the triangles lie in the picture before it is deformed, measured from the picture's top left
   * corner.
   */
  readonly rest: Float32Array;
  /** Indices of the three corners of each triangle. */
  readonly triangles: Uint16Array;
  readonly #strips: Strip[];

  constructor(
    readonly width: number,
    readonly height: number,
    rest: ArrayLike<number>,
    triangles: ArrayLike<number>,
  ) {
    this.#strips = stripsOf(width, height, rest, triangles);
    const all = Array.from(triangles);
    this.#strips.forEach(({ from, to }, i) => {
      const outer = rest.length / 2 + 2 * i;
      all.push(from, outer, outer + 1, from, outer + 1, to);
    });
    this.triangles = Uint16Array.from(all);
    this.rest = new Float32Array(rest.length + 4 * this.#strips.length);
    this.rest.set(rest);
    this.#widen(this.rest);
  }

  /**
   * Applies a matrix to the positions of the mesh's corners. Also computes the outer corners of the transparent
   * strips that surround the picture.
   */
  placesOf(corners: ArrayLike<number>, [a, b, c, d, e, f]: Matrix): Float32Array {
    const places = new Float32Array(this.rest.length);
    for (let i = 0; i < this.rest.length - 4 * this.#strips.length; i += 2) {
      const [x, y] = [corners[i]!, corners[i + 1]!];
      places[i] = a * x + c * y + e;
      places[i + 1] = b * x + d * y + f;
    }
    this.#widen(places);
    return places;
  }

  /**
   * Computes the outer corners of the transparent strips that make the edges of a deformed picture smooth. Writes
   * them to the end of `corners`.
   *
   * Each strip continues a triangle of the mesh beyond the picture's edge, so the strip is deformed like this
   * triangle.
   */
  #widen(corners: Float32Array): void {
    let index = corners.length - 4 * this.#strips.length;
    for (const { from, to, inner, closestToInner, width } of this.#strips) {
      for (const axis of [0, 1]) {
        const [fromPlace, toPlace] = [corners[2 * from + axis]!, corners[2 * to + axis]!];
        // The strip begins at the corners `from` and `to` at the picture's edge. It extends away from `inner`, the
        // third corner of the triangle there.
        const offset =
          (fromPlace + closestToInner * (toPlace - fromPlace) - corners[2 * inner + axis]!) * width;
        corners[index + axis] = fromPlace + offset;
        corners[index + 2 + axis] = toPlace + offset;
      }
      index += 4;
    }
  }
}

function stripsOf(
  width: number,
  height: number,
  rest: ArrayLike<number>,
  triangles: ArrayLike<number>,
): Strip[] {
  const strips: Strip[] = [];
  const x = (corner: number) => rest[2 * corner]!;
  const y = (corner: number) => rest[2 * corner + 1]!;
  for (let i = 0; i < triangles.length; i++) {
    const first = i - (i % 3);
    const [from, to, inner] = [0, 1, 2].map((k) => triangles[first + ((i + k) % 3)]!) as [
      number,
      number,
      number,
    ];
    const upright = x(from) === x(to) && (x(from) === 0 || x(from) === width);
    if (!upright && !(y(from) === y(to) && (y(from) === 0 || y(from) === height))) continue;
    const [along, across] = upright ? [y, x] : [x, y];
    const closestToInner = (along(inner) - along(from)) / (along(to) - along(from));
    strips.push({ from, to, inner, closestToInner, width: MARGIN / Math.abs(across(inner) - across(from)) });
  }
  return strips;
}

/**
 * Returns how strongly the mesh enlarges the picture: canvas pixels per unit of the picture, at the place where the
 * picture is stretched most.
 */
export function stretchOf({ rest, triangles }: Mesh, places: Float32Array): number {
  let maxRatio = 0;
  const squaredLength = (list: Float32Array, p: number, q: number) =>
    (list[2 * q]! - list[2 * p]!) ** 2 + (list[2 * q + 1]! - list[2 * p + 1]!) ** 2;
  for (let i = 0; i < triangles.length; i += 3) {
    for (let k = 0; k < 2; k++) {
      const [p, q] = [triangles[i + k]!, triangles[i + k + 1]!];
      maxRatio = Math.max(maxRatio, squaredLength(places, p, q) / squaredLength(rest, p, q));
    }
  }
  return Math.sqrt(maxRatio);
}

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/**
 * Returns the bounding box of the mesh's corners on the canvas, in whole pixels; null if the mesh is outside the
 * canvas. `places` contains x and y of each corner.
 */
export function boxOf(places: Float32Array, canvas: { width: number; height: number }): Box | null {
  const reach = (axis: number, length: number): [number, number] => {
    let [least, most] = [length, 0];
    for (let i = axis; i < places.length; i += 2) {
      least = Math.min(least, places[i]!);
      most = Math.max(most, places[i]!);
    }
    return [Math.max(0, Math.floor(least)), Math.min(length, Math.ceil(most))];
  };
  const [left, right] = reach(0, canvas.width);
  const [top, bottom] = reach(1, canvas.height);
  return right > left && bottom > top ? { left, top, width: right - left, height: bottom - top } : null;
}
