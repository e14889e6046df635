import { App } from "../../core/app";
import { mulMat } from "../../core/geometry";
import type { Layer, LayerSize, Matrix } from "../../core/records";
import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";
import type { Box } from "../mesh/mesh";
import { type CompPlan, MASKS, Renderer } from "./api";
import { frameOn } from "./frame-box";
import { Draw, isWorkedOn } from "./stages";

type Ctx = CanvasRenderingContext2D;

/** A composition whose layers can be drawn one by one. */
export interface LayerSource extends CompPlan {
  hasPass(layer: Layer): boolean;
  drawOne(ctx: Ctx, layer: Layer): void;
}

/** A layer that looks as it did, and the pixels that it takes. */
export interface Still {
  look: string;
  /** The same but for where it stands. */
  shape: string;
  box: Box | null;
  /** Its drawing against the mere copying of its pixels. */
  effort: number;
}

export const COPIED = 1;
const TURNED = 2;
export const WORKED_ON = 4;

const numbers = new WeakMap<object, number>();
let latest = 0;

/** The same object has the same number. */
function numberOf(version: object): number {
  if (!numbers.has(version)) numbers.set(version, ++latest);
  return numbers.get(version)!;
}

/** An expression can look into any composition. */
const looksAround = ({ expr }: Layer): boolean =>
  Object.values(expr ?? {}).some(({ text }) => /\bcomp\b/.test(text ?? ""));

/** Nothing that moves in the open composition changes what the layer shows. */
function staysInside(layer: Layer): boolean {
  if (Object.keys(layer.expr ?? {}).length) return false;
  const hosted = hostedComp(layer);
  if (!hosted) return true;
  return !Project.compUses(hosted, App.project.comp.id) && !Project.allLayers().some(looksAround);
}

/** What the layer shows, as an object that another one replaces when that changes; null when nothing tells of it. */
function contentOf(layer: Layer, t: number): object | null {
  const type = App.layerType(layer);
  if (type?.isStill?.(layer)) return type.picture ? (type.picture(layer, t) as object | null) : layer.data;
  return Renderer.isMoving && staysInside(layer) ? layer.rt : null;
}

/** All that the layer's look depends on; null when it may be another in the next frame, whatever its values are. */
function lookOf(plan: LayerSource, layer: Layer, through = 0): unknown[] | null {
  const { t, comp, layers } = plan;
  if (plan.hasPass(layer) || Renderer.isHooked(layer)) return null;
  const version = contentOf(layer, t);
  const looks = version && Renderer.looksOf(layer, t, Number.NEGATIVE_INFINITY);
  if (!looks) return null;
  const type = App.layerType(layer);
  type?.onShow?.(layer);
  const own = [numberOf(version), Renderer.layerSize(layer, t), type?.fromOthers?.(layer, t), ...looks];
  if (!layer.matte?.src) return own;
  const source = Renderer.matteSource(comp, layers, layer, t);
  if (!source || through) return null;
  const cut = Renderer.isActive(source, t) ? lookOf(plan, source, through + 1) : [];
  return cut && [...own, layer.matte.mode, cut];
}

/** Layers may look otherwise from then on: pictures that were kept of them are out of date. */
export function whenLooksChange(forget: () => void): void {
  const events = [
    "layer:pixels",
    "history:changed",
    "project:changed",
    "graphics:lost",
    "graphics:restored",
  ] as const;
  for (const event of events) App.on(event, forget);
}

const withoutPlace = (key: string, value: unknown) => (key === "place" ? undefined : value);

/** The picture's pixels fall on those of the canvas. */
function isCopied([a, b, , d, x, y]: Matrix, { w, h, cx = 0, cy = 0 }: LayerSize): boolean {
  return a === 1 && !b && d === 1 && Number.isInteger(x + cx - w / 2) && Number.isInteger(y + cy - h / 2);
}

/** From the layer's own units to pixels of the canvas. */
function matrixOn(ctx: Ctx, world: Matrix): Matrix {
  const { a, b, c, d, e, f } = ctx.getTransform();
  return mulMat([a, b, c, d, e, f], world);
}

export function stillOf(ctx: Ctx, plan: LayerSource, layer: Layer): Still | null {
  const look = lookOf(plan, layer);
  if (!look) return null;
  const { t } = plan;
  const { width, height } = ctx.canvas;
  const draw = new Draw(layer, t);
  const matrix = matrixOn(ctx, draw.world);
  const isCostly = Boolean(layer.matte?.src || hostedComp(layer)) || isWorkedOn(draw);
  return {
    look: JSON.stringify(look),
    shape: JSON.stringify(look, withoutPlace),
    box: Renderer.isPlain(layer, t, MASKS)
      ? frameOn(ctx.canvas, matrix, draw.filled)
      : { left: 0, top: 0, width, height },
    effort: isCostly ? WORKED_ON : isCopied(matrix, draw.filled) ? COPIED : TURNED,
  };
}

/** Farther than any canvas reaches. */
const FAR = 20_000;

/** All pixels that a layer may touch, also beside the canvas, and where it stands among them; null: nobody knows. */
export function wholeBox(ctx: Ctx, layer: Layer, t: number): { box: Box; x: number; y: number } | null {
  if (!Renderer.isPlain(layer, t, MASKS)) return null;
  const { filled, world } = new Draw(layer, t);
  const [a, b, c, d, x, y] = matrixOn(ctx, world);
  const box = frameOn({ width: 2 * FAR, height: 2 * FAR }, [a, b, c, d, x + FAR, y + FAR], filled);
  return box && { box: { ...box, left: box.left - FAR, top: box.top - FAR }, x, y };
}
