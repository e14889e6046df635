/** Built-in drawings of hands that hold a pen. */
import { type HandGradient, type HandPart, WBHands, type WBHandsApi } from "../drawing-hands-api";
import { handParts } from "./hand";
import { LOOKS } from "./looks";

/**
 * Pictures of a hand with a pen that no longer exist, but may be used in older projects. Maps their ids to the ids of
 * the pictures that are drawn instead.
 */
const REPLACED_IDS: Record<string, string> = { "hoat-hinh": "but-chi" };

/** `viewBox` of the SVG picture of a hand that holds a pen. The pen's tip is the origin, near the left edge. */
const VIEW_BOX = "-10 -160 330 330";

/**
 * Filled on first use, under current ids. Later calls return the same array, so its parts keep
 * working as keys of `cachedPaths`.
 */
const cachedParts = new Map<string, readonly HandPart[]>();
const cachedPaths = new WeakMap<HandPart, Path2D>();

const currentIdOf = (id: string): string => REPLACED_IDS[id] ?? id;

const stopTag = ([offset, color]: HandGradient["stops"][number]) =>
  `<stop offset="${offset}" stop-color="${color}"/>`;

function gradientTag({ lin, rad, stops }: HandGradient, id: string): string {
  // `rad` must be set if `lin` is missing. Names and values are paired by index, so both need the
  // same order.
  const [name, fields, values] = lin
    ? ["linearGradient", ["x1", "y1", "x2", "y2"], lin]
    : ["radialGradient", ["cx", "cy", "r"], rad!];
  const place = fields.map((field, i) => `${field}="${values[i]}"`).join(" ");
  // With userSpaceOnUse, the coordinates are in the picture's units, like the path data, and not
  // fractions of the shape's bounding box.
  return `<${name} id="${id}" gradientUnits="userSpaceOnUse" ${place}>${stops.map(stopTag).join("")}</${name}>`;
}

function pathTag({ d, stroke, lw, op }: HandPart, fill: string): string {
  const line = stroke
    ? ` stroke="${stroke}" stroke-width="${lw}" stroke-linejoin="round" stroke-linecap="round"`
    : "";
  return `<path d="${d}" fill="${fill}"${op < 1 ? ` opacity="${op}"` : ""}${line}/>`;
}

function canvasGradient(ctx: CanvasRenderingContext2D, { lin, rad, stops }: HandGradient): CanvasGradient {
  // The inner circle has the same centre and radius 0: a `rad` of [10, 20, 5] gives the arguments
  // 10, 20, 0, 10, 20, 5.
  const gradient = lin
    ? ctx.createLinearGradient(...lin)
    : ctx.createRadialGradient(rad![0], rad![1], 0, ...rad!);
  for (const stop of stops) gradient.addColorStop(...stop);
  return gradient;
}

function pathOf(part: HandPart): Path2D {
  let path = cachedPaths.get(part);
  if (!path) cachedPaths.set(part, (path = new Path2D(part.d)));
  return path;
}

const members: WBHandsApi = {
  list: [
    ...Object.entries(LOOKS).map(([id, { label }]) => ({ id, label })),
    { id: "khong", label: "Không có tay (chỉ nét vẽ)" },
  ],

  // "khong" is in `list` but has no entry in LOOKS, so this returns false for it, `get` returns
  // undefined and `draw` paints nothing.
  has: (id) => Object.hasOwn(LOOKS, currentIdOf(id)),

  get(id) {
    const name = currentIdOf(id);
    if (!WBHands.has(name)) return undefined;
    const parts = cachedParts.get(name) ?? handParts(LOOKS[name]!);
    cachedParts.set(name, parts);
    return parts;
  },

  svg(id, px) {
    const parts = WBHands.get(id);
    if (!parts) return "";
    const gradients: string[] = [];
    const fillOf = ({ fill }: HandPart): string => {
      if (!fill || typeof fill === "string") return fill ?? "none";
      // The number counts the gradients so far, so it starts at 0 and plain fills don't use one
      // up.
      const name = `wbg-${currentIdOf(id)}-${gradients.length}`;
      gradients.push(gradientTag(fill, name));
      return `url(#${name})`;
    };
    // This must run before the markup is assembled, because `fillOf` fills `gradients` as a side
    // effect.
    const tags = parts.map((part) => pathTag(part, fillOf(part))).join("");
    const size = px ? ` width="${px}" height="${px}"` : "";
    return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${VIEW_BOX}"${size}><defs>${gradients.join("")}</defs>${tags}</svg>`;
  },

  draw(ctx, id) {
    const parts = WBHands.get(id);
    if (!parts) return;
    ctx.save();
    ctx.lineJoin = ctx.lineCap = "round";
    // Each shape's opacity is multiplied by the caller's: 0.5 outside and 0.3 here give 0.15.
    // Starting from this stored value keeps the factors from piling up from shape to shape.
    const alpha = ctx.globalAlpha;
    for (const part of parts) {
      const { fill, stroke, lw, op } = part;
      ctx.globalAlpha = alpha * op;
      if (fill) {
        ctx.fillStyle = typeof fill === "string" ? fill : canvasGradient(ctx, fill);
        ctx.fill(pathOf(part));
      }
      if (stroke) {
        ctx.strokeStyle = stroke;
        ctx.lineWidth = lw;
        ctx.stroke(pathOf(part));
      }
    }
    ctx.restore();
  },
};
// Copies the members into the object that the API module exports, so modules that already hold a
// reference to it see them too.
Object.assign(WBHands, members);
