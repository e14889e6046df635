/** Draws texts that move or grow, so that they don't jump from pixel to pixel. */

export type TextDrawing = "strokeText" | "fillText";

/**
 * Browsers put the baseline of a text on a whole pixel of the canvas, unless the text is slanted. So texts that move or
 * grow slowly would jump from pixel to pixel. This slant is too small to be seen, but prevents the jumps. A smaller one
 * would have no effect.
 */
const INVISIBLE_SLANT = 5e-4;
/**
 * Text is drawn slightly slanted, so that it moves smoothly (see `INVISIBLE_SLANT`). The ends of a long line would then
 * be visibly too high and too low. So lines that are much wider than this are drawn in several parts.
 */
const MAX_SLANTED_WIDTH = 400;

const slanted = (slope: number) => (Math.sign(slope) || 1) * Math.max(Math.abs(slope), INVISIBLE_SLANT);
/**
 * Text is drawn slightly slanted, so that it moves smoothly. If it is scaled to less than this fraction of its width,
 * it isn't slanted, because the slant would be visible.
 */
const MIN_SLANTED_SCALE = 0.01;

/**
 * Letters that are written from right to left, and invisible characters that change the direction. In lines with such
 * characters, the positions of single words can't be measured.
 */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200e\u200f\u202a-\u202e\u2066-\u2069\ufb1d-\ufdff\ufe70-\ufeff]/;

/** A line of text, or some words of a long line. */
interface LinePart {
  text: string;
  /** Horizontal centre of `text`. */
  x: number;
  baseline: number;
}

/**
 * Returns the parts in which a line is drawn. Text is drawn slightly slanted, so that it moves smoothly. A long line
 * needs several parts, because one end would otherwise be visibly too high and the other too low. `x`: the position at
 * which the line is aligned, as set by the context's `textAlign`.
 */
function partsOf(ctx: CanvasRenderingContext2D, line: string, x: number, baseline: number): LinePart[] {
  const widthOf = (text: string) => ctx.measureText(text).width;
  const width = widthOf(line);
  let left = x - { left: 0, center: width / 2, right: width }[ctx.textAlign as "left" | "center" | "right"];
  if (width <= MAX_SLANTED_WIDTH || RIGHT_TO_LEFT.test(line))
    return [{ text: line, x: left + width / 2, baseline }];
  const maxLetters = Math.floor((line.length * MAX_SLANTED_WIDTH) / width);
  // Matches as many whole words as fit into the maximum width, or a single longer word.
  const words = new RegExp(`\\S.{0,${maxLetters}}(?!\\S)|\\S+`, "g");
  let before = 0;
  return Array.from(line.matchAll(words), ({ 0: text, index }) => {
    // Measure the words together with those before them, because the distance between two letters depends on both.
    const right = left + widthOf(line.slice(before, index + text.length));
    const ownWidth = widthOf(text);
    before = index;
    left = right - ownWidth;
    return { text, x: right - ownWidth / 2, baseline };
  });
}

export function drawParts(
  ctx: CanvasRenderingContext2D,
  parts: readonly LinePart[],
  draw: TextDrawing,
): void {
  const { a, b, c, d, e, f } = ctx.getTransform();
  // `a` and `b` are the direction of the lines of text. If neither is 0, the text is slightly slanted. Browsers draw
  // slanted text at its exact place, so it doesn't jump from pixel to pixel when it moves slowly.
  const direction =
    Math.hypot(a, b) < MIN_SLANTED_SCALE ? ([a, b] as const) : ([slanted(a), slanted(b)] as const);
  ctx.save();
  ctx.textAlign = "center";
  ctx.textBaseline = "alphabetic";
  for (const { text, x, baseline: y } of parts) {
    ctx.setTransform(...direction, c, d, a * x + c * y + e, b * x + d * y + f);
    ctx[draw](text, 0, 0);
  }
  ctx.restore();
}

/** Texts that are scaled to more than this many times their size look sharp at any place. */
const MAX_ALIGNED_SCALE = 3;

/**
 * Letters look sharpest if they stand on the edge of a pixel. Returns how far a baseline must be moved to get there.
 * This distance is only exact if the scale is a whole number. For scales in between, it changes gradually, so that a
 * text doesn't jump while it grows.
 */
function shiftToPixelEdge(baseline: number, scale: number): number {
  const pixelsAt = (wholeScale: number) =>
    wholeScale > MAX_ALIGNED_SCALE ? 0 : Math.round(wholeScale * baseline) - wholeScale * baseline;
  const below = Math.floor(scale);
  const part = scale - below;
  return scale && (pixelsAt(below) * (1 - part) + pixelsAt(below + 1) * part) / scale;
}

/** Returns the lowest and the highest y coordinate that is visible on the canvas, in the coordinates of the text. */
function visibleHeights(ctx: CanvasRenderingContext2D): { top: number; bottom: number } {
  const { width, height } = ctx.canvas;
  const toTextCoordinates = ctx.getTransform().inverse();
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ].map(([x, y]) => toTextCoordinates.transformPoint({ x, y }).y);
  return { top: Math.min(...corners), bottom: Math.max(...corners) };
}

/** A line of text. `x` is the position at which it is aligned, `y` its middle. */
interface TextLine {
  text: string;
  x: number;
  y: number;
}

/**
 * Returns the parts of all lines that are visible, to be drawn with `drawParts`. `reach`: how far letters and outlines
 * extend at most beyond their baseline.
 */
export function partsOfLines(
  ctx: CanvasRenderingContext2D,
  lines: readonly TextLine[],
  reach: number,
): LinePart[] {
  const { alphabeticBaseline } = ctx.measureText("");
  const { c, d } = ctx.getTransform();
  const scale = Math.hypot(c, d);
  const { top, bottom } = visibleHeights(ctx);
  return lines.flatMap(({ text, x, y }) => {
    const baseline = y - alphabeticBaseline;
    // Rolling credits have hundreds of lines, but few of them are visible at a time.
    if (baseline < top - reach || baseline > bottom + reach) return [];
    return partsOf(ctx, text, x, baseline + shiftToPixelEdge(baseline, scale));
  });
}
