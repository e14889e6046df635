import { App } from "../../core/app";
import { mulMat } from "../../core/geometry";
import type { Layer, LayerSize, Matrix } from "../../core/records";
import { pictureVersion } from "../../model/layer";
import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";
import type { Box } from "../mesh/mesh";
import { type CompPlan, MASKS_ORDER, Renderer } from "./api";
import { areaOnCanvas } from "./frame-box";
import { Draw, hasEffects } from "./stages";

type Ctx = CanvasRenderingContext2D;

/**
 * A composition whose layers can be drawn one by one. `hasCustomDrawing`: whether a feature draws the layer in its own
 * way.
 */
export interface LayerSource extends CompPlan {
  hasCustomDrawing(layer: Layer): boolean;
  drawOne(ctx: Ctx, layer: Layer): void;
}

/** A layer that looks the same as in the last frame, and the area that it covers. */
export interface UnchangedLayer {
  /** Describes the complete look of the layer, as a text to compare. */
  look: string;
  /** Describes the layer's look without its position, as a text to compare. */
  shape: string;
  box: Box | null;
  /** Estimated cost of drawing one pixel of the layer, relative to copying it. */
  effort: number;
}

// Estimated costs of drawing one pixel of a layer, relative to copying it.
export const COPYING_EFFORT = 1;
const TRANSFORM_EFFORT = 2;
export const EFFECTS_EFFORT = 4;

const objectNumbers = new WeakMap<object, number>();
let latest = 0;

/** Returns a number that identifies the object. */
function numberOf(version: object): number {
  if (!objectNumbers.has(version)) objectNumbers.set(version, ++latest);
  return objectNumbers.get(version)!;
}

/** Whether an expression of the layer uses `comp`, and so may depend on any other layer. */
const dependsOnOtherLayers = ({ expr }: Layer): boolean =>
  Object.values(expr ?? {}).some(({ text }) => /\bcomp\b/.test(text ?? ""));

/** Whether the layer's picture stays the same when other layers of the open composition move. */
function isIndependentOfOthers(layer: Layer): boolean {
  if (Object.keys(layer.expr ?? {}).length) return false;
  const hosted = hostedComp(layer);
  if (!hosted) return true;
  return !Project.compUses(hosted, App.project.comp.id) && !Project.allLayers().some(dependsOnOtherLayers);
}

/** Returns an object that is replaced whenever the layer's picture changes; null if that can't be detected. */
function contentOf(layer: Layer, t: number): object | null {
  const type = App.layerType(layer);
  if (type?.isStill?.(layer)) return type.picture ? pictureVersion(layer, t) : layer.data;
  return Renderer.isMoving && isIndependentOfOthers(layer) ? layer.rt : null;
}

/**
 * Returns all values on which the layer's look depends. Returns null if they can't be determined, for example because
 * a feature draws the layer in its own way. The layer must then be drawn anew in each frame.
 */
function valuesOfLook(plan: LayerSource, layer: Layer, matteDepth = 0): unknown[] | null {
  const { t, comp, layers } = plan;
  if (plan.hasCustomDrawing(layer) || Renderer.isHooked(layer)) return null;
  const version = contentOf(layer, t);
  const looks = version && Renderer.looksOf(layer, t, Number.NEGATIVE_INFINITY);
  if (!looks) return null;
  const type = App.layerType(layer);
  type?.onShow?.(layer);
  const values = [numberOf(version), Renderer.layerSize(layer, t), type?.fromOthers?.(layer, t), ...looks];
  if (!layer.matte?.src) return values;
  const source = Renderer.matteSource(comp, layers, layer, t);
  if (!source || matteDepth) return null;
  const matteValues = Renderer.isActive(source, t) ? valuesOfLook(plan, source, matteDepth + 1) : [];
  return matteValues && [...values, layer.matte.mode, matteValues];
}

/** Calls `forget` when layers may look different, so that cached pictures of them are outdated. */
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

/** Whether the picture's pixels coincide with those of the canvas, so that they are simply copied. */
function isCopied([a, b, , d, x, y]: Matrix, { w, h, cx = 0, cy = 0 }: LayerSize): boolean {
  return a === 1 && !b && d === 1 && Number.isInteger(x + cx - w / 2) && Number.isInteger(y + cy - h / 2);
}

/** Returns the transform from layer units to pixels of the canvas. */
function matrixOn(ctx: Ctx, world: Matrix): Matrix {
  const { a, b, c, d, e, f } = ctx.getTransform();
  return mulMat([a, b, c, d, e, f], world);
}

export function unchangedLayer(ctx: Ctx, plan: LayerSource, layer: Layer): UnchangedLayer | null {
  const look = valuesOfLook(plan, layer);
  if (!look) return null;
  const { t } = plan;
  const { width, height } = ctx.canvas;
  const draw = new Draw(layer, t);
  const matrix = matrixOn(ctx, draw.world);
  const isCostly = Boolean(layer.matte?.src || hostedComp(layer)) || hasEffects(draw);
  return {
    look: JSON.stringify(look),
    shape: JSON.stringify(look, withoutPlace),
    box: Renderer.isPlain(layer, t, MASKS_ORDER)
      ? areaOnCanvas(ctx.canvas, matrix, draw.filled)
      : { left: 0, top: 0, width, height },
    effort: isCostly ? EFFECTS_EFFORT : isCopied(matrix, draw.filled) ? COPYING_EFFORT : TRANSFORM_EFFORT,
  };
}

/** A distance in pixels that is larger than any canvas. */
const BEYOND_CANVAS = 20_000;

/**
 * Returns the whole area that a layer covers, even outside the canvas, and the layer's position.
 *
 * Returns null if the area is unknown, because the layer has effects that may paint beyond its own picture, such as a
 * deformation.
 */
export function wholeBox(ctx: Ctx, layer: Layer, t: number): { box: Box; x: number; y: number } | null {
  if (!Renderer.isPlain(layer, t, MASKS_ORDER)) return null;
  const { filled, world } = new Draw(layer, t);
  const [a, b, c, d, x, y] = matrixOn(ctx, world);
  const box = areaOnCanvas(
    { width: 2 * BEYOND_CANVAS, height: 2 * BEYOND_CANVAS },
    [a, b, c, d, x + BEYOND_CANVAS, y + BEYOND_CANVAS],
    filled,
  );
  return box && { box: { ...box, left: box.left - BEYOND_CANVAS, top: box.top - BEYOND_CANVAS }, x, y };
}
