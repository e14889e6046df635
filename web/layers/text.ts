import { App } from "../core/app";
import type { Layer, LayerData } from "../core/records";
import { layerTypes } from "../core/registry";

interface TextData extends LayerData {
  text?: string;
  font: string;
  size: number;
  color: string;
  stroke: string;
  strokeWidth: number;
  bold: boolean;
  italic: boolean;
  align: "left" | "center" | "right";
  lineHeight: number;
}

const DEFAULTS: TextData = {
  text: "Nhập văn bản",
  font: "Arial",
  size: 96,
  color: "#ffffff",
  stroke: "#000000",
  strokeWidth: 0,
  bold: true,
  italic: false,
  align: "center",
  lineHeight: 1.2,
};

const FONTS = [
  "Arial",
  "Segoe UI",
  "Tahoma",
  "Verdana",
  "Trebuchet MS",
  "Times New Roman",
  "Georgia",
  "Impact",
  "Arial Black",
  "Comic Sans MS",
  "Courier New",
  "Be Vietnam Pro",
  "Roboto",
  "sans-serif",
  "serif",
  "monospace",
];

const MIN_SIDE = 20;
/**
 * Accents of Vietnamese capital letters, and descenders, extend beyond the line's height by this fraction of the font
 * size.
 */
const ACCENT_HEIGHT = 0.35;

let measuringContext: CanvasRenderingContext2D | null = null;

/**
 * Browsers put the baseline of a text on a whole pixel of the canvas, unless the text is slanted. So texts that move or
 * grow slowly would jump from pixel to pixel. This slant is too small to be seen, but prevents the jumps. A smaller one
 * would have no effect.
 */
const INVISIBLE_SLANT = 5e-4;
/**
 * Lines of text that are much wider than this are drawn in several parts. The text is slightly slanted
 * (`INVISIBLE_SLANT`), so the ends of a long line would otherwise be visibly too high and too low.
 */
const MAX_SLANTED_WIDTH = 400;

const slanted = (slope: number) => (Math.sign(slope) || 1) * Math.max(Math.abs(slope), INVISIBLE_SLANT);
/** Texts that are scaled to less than this fraction of their width aren't slanted: the slant would be seen there. */
const MIN_SLANTED_SCALE = 0.01;

/**
 * Letters that are written from right to left, and invisible characters that change the direction. In lines with such
 * characters, the positions of single words can't be measured.
 */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200e\u200f\u202a-\u202e\u2066-\u2069\ufb1d-\ufdff\ufe70-\ufeff]/;

/** A line of text, or some words of a long line. */
interface LinePart {
  text: string;
  /** Centre of the part. */
  x: number;
  baseline: number;
}

/**
 * Returns the parts of a line that are drawn one by one. `x`: the position at which the line is aligned, as set by the
 * context's `textAlign`.
 */
function partsOf(ctx: CanvasRenderingContext2D, line: string, x: number, baseline: number): LinePart[] {
  const widthOf = (text: string) => ctx.measureText(text).width;
  const width = widthOf(line);
  let left = x - { left: 0, center: width / 2, right: width }[ctx.textAlign as TextData["align"]];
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

function drawParts(
  ctx: CanvasRenderingContext2D,
  parts: readonly LinePart[],
  draw: "strokeText" | "fillText",
): void {
  const { a, b, c, d, e, f } = ctx.getTransform();
  // `a` and `b` are the direction of the lines of text. If neither is 0, the text is slanted, which prevents jumps (see
  // `INVISIBLE_SLANT`).
  const direction =
    Math.hypot(a, b) < MIN_SLANTED_SCALE ? ([a, b] as const) : ([slanted(a), slanted(b)] as const);
  ctx.save();
  ctx.textAlign = "center";
  for (const { text, x, baseline: y } of parts) {
    ctx.setTransform(...direction, c, d, a * x + c * y + e, b * x + d * y + f);
    ctx[draw](text, 0, 0);
  }
  ctx.restore();
}

/** Texts that are scaled to more than this many times their size look sharp at any place. */
const MAX_ALIGNED_SCALE = 3;

/**
 * Letters look sharpest if they stand on the edge of a pixel. Returns how far a baseline must be moved for this if the text
 * is scaled by a whole number. Between two whole numbers, the distance changes gradually, so that a text doesn't jump while
 * it grows.
 */
function shiftToPixelEdge(baseline: number, scale: number): number {
  const pixelsAt = (wholeScale: number) =>
    wholeScale > MAX_ALIGNED_SCALE ? 0 : Math.round(wholeScale * baseline) - wholeScale * baseline;
  const below = Math.floor(scale);
  const part = scale - below;
  return scale && (pixelsAt(below) * (1 - part) + pixelsAt(below + 1) * part) / scale;
}

/** Returns the heights between which the canvas shows something, in the coordinates in which the context draws. */
function visibleHeights(ctx: CanvasRenderingContext2D): { top: number; bottom: number } {
  const { width, height } = ctx.canvas;
  const toText = ctx.getTransform().inverse();
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ].map(([x, y]) => toText.transformPoint({ x, y }).y);
  return { top: Math.min(...corners), bottom: Math.max(...corners) };
}

const linesOf = (data: TextData) => String(data.text ?? "").split("\n");
const paddingOf = (data: TextData) => data.strokeWidth + 8;

const GENERIC = ["sans-serif", "serif", "monospace"];

/** Returns the generic font family that shows the letters missing in `font`. Many fonts lack Vietnamese letters. */
function genericFamilyFor(font: string): string {
  if (/^(?:Times New Roman|Georgia)$/.test(font)) return "serif";
  return font === "Courier New" ? "monospace" : "sans-serif";
}

function fontOf({ italic, bold, size, font }: TextData): string {
  // Generic families must not be quoted, or the browser would look for fonts with these names.
  const family = GENERIC.includes(font) ? font : `"${font}", ${genericFamilyFor(font)}`;
  return `${italic ? "italic " : ""}${bold ? "bold " : ""}${size}px ${family}`;
}

function widthOfWidestLine(data: TextData): number {
  measuringContext ??= document.createElement("canvas").getContext("2d")!;
  measuringContext.font = fontOf(data);
  measuringContext.textAlign = "left";
  return Math.max(...linesOf(data).map((line) => measuringContext!.measureText(line || " ").width));
}

/** Returns the x position at which lines are aligned, measured from the centre of the text layer. */
function anchorX({ align }: TextData, innerWidth: number): number {
  if (align === "left") return -innerWidth / 2;
  return align === "right" ? innerWidth / 2 : 0;
}

const lineY = ({ size, lineHeight }: TextData, i: number, count: number) =>
  (i - (count - 1) / 2) * size * lineHeight;

/** Returns the centre of the visible letters, measured from the centre of the text layer. */
export function middleOfLetters(layer: Layer): [x: number, y: number] {
  const data = layer.data as TextData;
  const lines = linesOf(data);
  const x = anchorX(data, widthOfWidestLine(data));
  Object.assign(measuringContext!, { textAlign: data.align, textBaseline: "middle" });
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [i, line] of lines.entries()) {
    if (!line.trim()) continue;
    const metrics = measuringContext!.measureText(line);
    const y = lineY(data, i, lines.length);
    left = Math.min(left, x - metrics.actualBoundingBoxLeft);
    right = Math.max(right, x + metrics.actualBoundingBoxRight);
    top = Math.min(top, y - metrics.actualBoundingBoxAscent);
    bottom = Math.max(bottom, y + metrics.actualBoundingBoxDescent);
  }
  return left < right ? [(left + right) / 2, (top + bottom) / 2] : [0, 0];
}

layerTypes.add({
  id: "text",
  label: "Văn bản",
  icon: "text",
  color: "#c9a64a",
  creatable: true,
  solid: true,
  properties: [
    { type: "textarea", label: "Nội dung", key: "text", rows: 3 },
    { type: "select", label: "Font", key: "font", options: FONTS },
    { type: "number", label: "Cỡ chữ", key: "size", min: 4, max: 800, step: 1 },
    { type: "color", label: "Màu chữ", key: "color" },
    { type: "color", label: "Màu viền", key: "stroke" },
    { type: "number", label: "Độ dày viền", key: "strokeWidth", min: 0, max: 80, step: 0.5, decimals: 1 },
    { type: "checkbox", label: "In đậm", key: "bold" },
    { type: "checkbox", label: "In nghiêng", key: "italic" },
    {
      type: "select",
      label: "Căn lề",
      key: "align",
      options: [
        ["left", "Trái"],
        ["center", "Giữa"],
        ["right", "Phải"],
      ],
    },
    { type: "number", label: "Giãn dòng", key: "lineHeight", min: 0.6, max: 3, step: 0.05, decimals: 2 },
  ],

  create(layer, options) {
    const { text, size, color, pos } = options as Partial<TextData> & { pos?: [number, number] };
    layer.name = "Văn bản";
    layer.data = {
      ...DEFAULTS,
      text: text ?? DEFAULTS.text,
      size: size ?? DEFAULTS.size,
      color: color ?? DEFAULTS.color,
    };
    if (pos) layer.pos = [...pos];
  },

  startTyping: () => App.emit("ui:focus-text", {}),

  getSize(layer) {
    const data = layer.data as TextData;
    const margin = 2 * paddingOf(data);
    return {
      w: Math.max(MIN_SIDE, widthOfWidestLine(data) + margin),
      h: Math.max(MIN_SIDE, linesOf(data).length * data.size * data.lineHeight + margin),
      bleed: data.size * ACCENT_HEIGHT,
    };
  },

  draw(ctx, layer, _t, { w }) {
    const data = layer.data as TextData;
    const lines = linesOf(data);
    const x = anchorX(data, w - 2 * paddingOf(data));
    ctx.font = fontOf(data);
    ctx.textAlign = data.align;
    ctx.lineJoin = "round";
    ctx.miterLimit = 2;
    ctx.lineWidth = 2 * data.strokeWidth;
    ctx.strokeStyle = data.stroke;
    ctx.fillStyle = data.color;
    ctx.textBaseline = "middle";
    const { alphabeticBaseline } = ctx.measureText("");
    ctx.textBaseline = "alphabetic";
    const { c, d } = ctx.getTransform();
    const scale = Math.hypot(c, d);
    const { top, bottom } = visibleHeights(ctx);
    const reach = 2 * data.size + data.strokeWidth;
    const parts = lines.flatMap((line, i) => {
      const exact = lineY(data, i, lines.length) - alphabeticBaseline;
      // Rolling credits have hundreds of lines, but few of them are visible at a time.
      if (exact < top - reach || exact > bottom + reach) return [];
      return partsOf(ctx, line, x, exact + shiftToPixelEdge(exact, scale));
    });
    // Draw all outlines before the fillings. Otherwise a line's outline would cover accents and descenders of the
    // line above.
    if (data.strokeWidth > 0) drawParts(ctx, parts, "strokeText");
    drawParts(ctx, parts, "fillText");
  },
});
