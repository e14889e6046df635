import { App } from "../core/app";
import type { Layer, LayerData } from "../core/records";
import { layerTypes } from "../core/registry";
import { Renderer } from "../engine/renderer/api";
import { drawParts, partsOfLines, type TextDrawing } from "./moving-text";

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

const PLACE_PROPERTIES = ["pos", "anchor", "scale", "rotation"];

const hasKeyedMovement = ({ keys }: Layer): boolean =>
  PLACE_PROPERTIES.some((prop) => new Set(keys[prop]?.map(({ v }) => String(v))).size > 1);

/**
 * Expressions and sounds may move a text without keyframes. To find out, its position is compared at these times, as
 * fractions of its duration.
 */
const COMPARED_TIMES = [0, 0.3, 0.6, 0.99];

/**
 * Whether the text doesn't move while it is shown. Browsers draw such texts sharpest without our help. Texts in
 * nested compositions never count as resting, because a camera may move there.
 *
 * All pieces of a cut clip have the same keyframes, so they are drawn in the same way, and the text doesn't jump at the
 * cut.
 */
function isAtRest(layer: Layer, t: number): boolean {
  if (Renderer.compStack.length || [layer, ...Renderer.carriersOf(layer, t)].some(hasKeyedMovement))
    return false;
  const place = Renderer.worldMatrix(layer, t);
  return COMPARED_TIMES.every((part) =>
    Renderer.worldMatrix(layer, layer.start + part * layer.dur).every((value, i) => value === place[i]),
  );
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

  draw(ctx, layer, t, { w }) {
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
    const places = lines.map((text, i) => ({ text, x, y: lineY(data, i, lines.length) }));
    const moving = isAtRest(layer, t) ? null : partsOfLines(ctx, places, 2 * data.size + data.strokeWidth);
    const drawAll = (draw: TextDrawing) => {
      if (moving) drawParts(ctx, moving, draw);
      else for (const { text, x, y } of places) ctx[draw](text, x, y);
    };
    // Draw all outlines before the fillings. Otherwise a line's outline would cover accents and descenders of the
    // line above.
    if (data.strokeWidth > 0) drawAll("strokeText");
    drawAll("fillText");
  },
});
