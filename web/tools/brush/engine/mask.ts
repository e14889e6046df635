import type { Dab } from "./dab";
import { CORE_RADIUS } from "./profile";

/**
 * Value of a fully opaque pixel in a mask. 8 bits would not be enough, because a dab of a light spray adds less than
 * 1/255.
 */
export const FULL_COVER = 65_535;

/**
 * Minimum diameter of soft dabs in pixels. A smaller dab would fall between the pixel centres, so it is drawn at this
 * size and lighter.
 */
const MIN_SOFT_DAB_PX = 0.75;

const clamp = (v: number, max: number) => (v < 0 ? 0 : Math.min(v, max));

/** The part of a pixel row inside a shape, relative to the shape's centre. Null if the row misses the shape. */
type RowPart = readonly [from: number, to: number] | null;

/**
 * Returns which part of a horizontal row of pixels lies inside a rotated ellipse; null if the row misses the ellipse.
 * `cos` and `sin` are the cosine and sine of the ellipse's rotation. `dy` is the distance from the ellipse's centre
 * to the row.
 */
function cutEllipse(halfWidth: number, halfHeight: number, cos: number, sin: number, dy: number): RowPart {
  const [inverseWidthSquared, inverseHeightSquared] = [
    1 / (halfWidth * halfWidth),
    1 / (halfHeight * halfHeight),
  ];
  const p = cos * cos * inverseWidthSquared + sin * sin * inverseHeightSquared;
  const q = cos * sin * (inverseWidthSquared - inverseHeightSquared) * dy;
  const root =
    q * q - p * ((sin * sin * inverseWidthSquared + cos * cos * inverseHeightSquared) * dy * dy - 1);
  if (root < 0) return null;
  const half = Math.sqrt(root);
  return [(-q - half) / p, (-q + half) / p];
}

/**
 * Returns the range of x in which |slope · x + offset| ≤ limit; null if there is none. This range is the part of a
 * pixel row between two parallel sides of a rotated rectangle.
 */
function cutBand(limit: number, slope: number, offset: number): RowPart {
  if (Math.abs(slope) < 1e-9)
    return Math.abs(offset) <= limit ? [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY] : null;
  const [one, other] = [(-limit - offset) / slope, (limit - offset) / slope];
  return one < other ? [one, other] : [other, one];
}

function cutBox(a: number, b: number, cos: number, sin: number, dy: number): RowPart {
  const [across, down] = [cutBand(a, cos, sin * dy), cutBand(b, -sin, cos * dy)];
  if (!across || !down) return null;
  const cut = [Math.max(across[0], down[0]), Math.min(across[1], down[1])] as const;
  return cut[0] < cut[1] ? cut : null;
}

export interface MaskTip {
  square: boolean;
  /**
   * For soft round tips: the opacity (0 to 1), indexed by the squared distance from the centre. If omitted, the edge
   * is one pixel wide.
   */
  soft?: Float32Array;
  /**
   * Some soft tips are white in the middle. For these tips: the amount of white (0 to 255), indexed by the squared
   * distance from the tip's centre.
   */
  core?: Uint8Array;
}

/**
 * Stores the opacity of a stroke for each pixel. Where hard dabs overlap, their opacities aren't added, so the edge
 * of a line stays as smooth as the edge of a single dab.
 */
export class Mask {
  /**
   * Whiteness of the stroke for each pixel (0 to 255), used for tips with a bright core. The whiteness depends on the
   * pixel's distance from the middle of the stroke. If every dab painted its own core, later dabs would cover the
   * cores of earlier ones, and many light dabs would add up to white.
   */
  readonly white: Uint8Array | null;

  constructor(
    readonly width: number,
    readonly height: number,
    readonly tip: MaskTip,
    /**
     * Opacity of the stroke for each pixel, from 0 to `FULL_COVER`. For tips with a bright core, `white` stores how
     * much white is mixed into the colour of each pixel.
     */
    readonly cover = new Uint16Array(width * height),
  ) {
    this.white = tip.core ? new Uint8Array(width * height) : null;
  }

  stamp(dab: Dab): void {
    const [halfWidth, halfHeight] = [dab.size / 2, (dab.size * dab.flat) / 2];
    const [cos, sin] = [Math.cos(dab.angle), Math.sin(dab.angle)];
    const reach = Math.max(halfWidth, halfHeight, MIN_SOFT_DAB_PX) * (this.tip.square ? Math.SQRT2 : 1) + 1;
    const last = Math.min(this.height - 1, Math.ceil(dab.y + reach));
    for (let row = Math.max(0, Math.floor(dab.y - reach)); row <= last; row++) {
      if (this.tip.soft) this.#softRow(row, dab, halfWidth, halfHeight, cos, sin, this.tip.soft);
      else this.#hardRow(row, dab, halfWidth, halfHeight, cos, sin);
    }
  }

  #softRow(
    row: number,
    dab: Dab,
    givenHalfWidth: number,
    givenHalfHeight: number,
    cos: number,
    sin: number,
    soft: Float32Array,
  ): void {
    const [halfWidth, halfHeight] = [
      Math.max(givenHalfWidth, MIN_SOFT_DAB_PX),
      Math.max(givenHalfHeight, MIN_SOFT_DAB_PX),
    ];
    const dy = row + 0.5 - dab.y;
    const cut = cutEllipse(halfWidth, halfHeight, cos, sin, dy);
    if (!cut) return;
    const alpha = dab.alpha * ((givenHalfWidth * givenHalfHeight) / (halfWidth * halfHeight));
    const first = Math.max(0, Math.ceil(dab.x + cut[0] - 0.5));
    const last = Math.min(this.width - 1, Math.floor(dab.x + cut[1] - 0.5));
    // `soft` lists the dab's opacity by the squared distance from its centre. For the pixels of one row, the index in
    // this list is (k2 · dx + k1) · dx + k0, where dx is the horizontal distance from the centre.
    const entries = soft.length - 1;
    const [entriesPerX, entriesPerY] = [
      entries / (halfWidth * halfWidth),
      entries / (halfHeight * halfHeight),
    ];
    const k2 = cos * cos * entriesPerX + sin * sin * entriesPerY;
    const k1 = 2 * cos * sin * dy * (entriesPerX - entriesPerY);
    const k0 = dy * dy * (sin * sin * entriesPerX + cos * cos * entriesPerY);
    const { cover, white } = this;
    const start = row * this.width;
    let dx = first + 0.5 - dab.x;
    for (let at = start + first; at <= start + last; at++, dx++) {
      const under = cover[at]!;
      cover[at] = under + (FULL_COVER - under) * alpha * soft[((k2 * dx + k1) * dx + k0) | 0]! + 0.5;
    }
    const { core } = this.tip;
    const shining =
      white && core && cutEllipse(halfWidth * CORE_RADIUS, halfHeight * CORE_RADIUS, cos, sin, dy);
    if (!shining) return;
    const end = start + Math.min(last, Math.floor(dab.x + shining[1] - 0.5));
    const from = Math.max(first, Math.ceil(dab.x + shining[0] - 0.5));
    dx = from + 0.5 - dab.x;
    for (let at = start + from; at <= end; at++, dx++) {
      const shine = core[((k2 * dx + k1) * dx + k0) | 0]!;
      if (shine > white[at]!) white[at] = shine;
    }
  }

  #hardRow(row: number, dab: Dab, a: number, b: number, cos: number, sin: number): void {
    const dy = row + 0.5 - dab.y;
    const cut = this.tip.square ? cutBox : cutEllipse;
    const outer = cut(a + 0.5, b + 0.5, cos, sin, dy);
    if (!outer) return;
    const inner = a > 0.5 && b > 0.5 ? cut(a - 0.5, b - 0.5, cos, sin, dy) : null;
    const from = Math.max(0, Math.ceil(dab.x + outer[0] - 0.5));
    const to = Math.min(this.width - 1, Math.floor(dab.x + outer[1] - 0.5));
    const fullFrom = inner ? clamp(Math.ceil(dab.x + inner[0] - 0.5), to + 1) : to + 1;
    const fullTo = inner ? Math.min(to, Math.floor(dab.x + inner[1] - 0.5)) : to;
    const start = row * this.width;
    const edge = (i: number) => {
      const dx = i + 0.5 - dab.x;
      this.#add(start + i, dab.alpha, this.#edge(cos * dx + sin * dy, cos * dy - sin * dx, a, b));
    };
    for (let i = from; i <= to && i < fullFrom; i++) edge(i);
    if (dab.alpha >= 1 && fullFrom <= fullTo)
      this.cover.fill(FULL_COVER, start + fullFrom, start + fullTo + 1);
    else for (let i = fullFrom; i <= fullTo; i++) this.#add(start + i, dab.alpha, 1);
    for (let i = Math.max(from, fullFrom, fullTo + 1); i <= to; i++) edge(i);
  }

  /**
   * Returns how much of a pixel lies inside the brush tip's shape (0 to 1), estimated from the distance between the
   * pixel's centre and the edge. (`dx`, `dy`) is the pixel's centre relative to the tip, along the tip's own axes.
   */
  #edge(dx: number, dy: number, halfWidth: number, halfHeight: number): number {
    const [maxAcross, maxDown] = [Math.min(1, 2 * halfWidth), Math.min(1, 2 * halfHeight)];
    if (this.tip.square)
      return (
        clamp(halfWidth + 0.5 - Math.abs(dx), maxAcross) * clamp(halfHeight + 0.5 - Math.abs(dy), maxDown)
      );
    const radii = Math.hypot(dx / halfWidth, dy / halfHeight);
    const radiiPerPixel = Math.hypot(dx / (halfWidth * halfWidth), dy / (halfHeight * halfHeight));
    const outside =
      radiiPerPixel > 0 ? (radii * (radii - 1)) / radiiPerPixel : -Math.min(halfWidth, halfHeight);
    return clamp(0.5 - outside, Math.min(maxAcross, maxDown));
  }

  #add(at: number, alpha: number, part: number): void {
    const under = this.cover[at]!;
    this.cover[at] =
      alpha >= 1 ? Math.max(under, part * FULL_COVER) : under + (FULL_COVER - under) * alpha * part + 0.5;
  }
}
