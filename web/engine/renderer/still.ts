import { App } from "../../core/app";
import { mulMat } from "../../core/geometry";
import { canvasBytes, memoryHolders } from "../../core/memory";
import type { Layer } from "../../core/records";
import { hasCard } from "../gpu";
import type { Box } from "../mesh/mesh";
import { type CompPlan, Renderer } from "./api";
import { frameOn } from "./frame-box";
import { Draw, isWorkedOn } from "./stages";

type Ctx = CanvasRenderingContext2D;

/** A composition whose layers can be drawn one by one. */
export interface LayerSource extends CompPlan {
  hasPass(layer: Layer): boolean;
  drawOne(ctx: Ctx, layer: Layer): void;
}

/** A layer that looks as it did, and the pixels that it takes. */
interface Still {
  look: string;
  box: Box | null;
  /** Its drawing against the mere copying of its pixels. */
  effort: number;
}

/** The lowest layers of a composition where it was drawn last. */
interface Ground {
  looks: string[];
  /** So many of them are in the picture. */
  count: number;
  picture?: Ctx;
  box?: Box;
  /** Frames since more of them might have been kept. */
  waited: number;
  at: number;
}

/** Masks only take away; what comes after these stages may also reach farther. */
const MASKS = 40;
const COPIED = 1;
const TURNED = 2;
export const WORKED_ON = 4;
/** To draw the layers takes so many times longer than their picture, or it is not worth its memory. */
const WORTH = 1.5;
/** What rests only now and then is drawn: its picture would have to be made again and again. */
const PATIENCE = 10;
const MOST_BYTES = 1 << 27;
const IDLE = 1000;

/** By the layer through which the composition is seen, or by itself. */
const grounds = new Map<object, Ground>();

const numbers = new WeakMap<object, number>();
let latest = 0;

/** The same object has the same number. */
function numberOf(version: object): number {
  if (!numbers.has(version)) numbers.set(version, ++latest);
  return numbers.get(version)!;
}

/** All that the layer's look depends on; null when it may be another in the next frame, whatever its values are. */
function lookOf(plan: LayerSource, layer: Layer, through = 0): unknown[] | null {
  const { t, comp, layers } = plan;
  const type = App.layerType(layer);
  if (plan.hasPass(layer) || Renderer.isHooked(layer) || !type?.isStill?.(layer)) return null;
  const version = type.picture ? type.picture(layer, t) : layer.data;
  const looks = version && Renderer.looksOf(layer, t, Number.NEGATIVE_INFINITY);
  if (!looks) return null;
  type.onShow?.(layer);
  const own = [numberOf(version), Renderer.layerSize(layer, t), ...looks];
  if (!layer.matte?.src) return own;
  const source = Renderer.matteSource(comp, layers, layer, t);
  if (!source || through) return null;
  const cut = Renderer.isActive(source, t) ? lookOf(plan, source, through + 1) : [];
  return cut && [...own, layer.matte.mode, cut];
}

function stillOf(ctx: Ctx, plan: LayerSource, layer: Layer): Still | null {
  const look = lookOf(plan, layer);
  if (!look) return null;
  const { t } = plan;
  const { canvas } = ctx;
  const draw = new Draw(layer, t);
  const { filled, world } = draw;
  const { a, b, c, d, e, f } = ctx.getTransform();
  const matrix = mulMat([a, b, c, d, e, f], world);
  const isTurned = matrix[0] !== 1 || matrix[1] !== 0 || matrix[3] !== 1;
  const isCostly = Boolean(layer.matte?.src) || isWorkedOn(draw);
  const isBent = !Renderer.isPlain(layer, t, MASKS);
  return {
    look: JSON.stringify(look),
    box: isBent
      ? { left: 0, top: 0, width: canvas.width, height: canvas.height }
      : frameOn(canvas, matrix, filled),
    effort: isCostly ? WORKED_ON : isTurned ? TURNED : COPIED,
  };
}

function around(stills: readonly Still[]): Box | null {
  const boxes = stills.flatMap(({ box }) => box ?? []);
  if (!boxes.length) return null;
  const left = Math.min(...boxes.map((box) => box.left));
  const top = Math.min(...boxes.map((box) => box.top));
  const right = Math.max(...boxes.map((box) => box.left + box.width));
  const bottom = Math.max(...boxes.map((box) => box.top + box.height));
  return { left, top, width: right - left, height: bottom - top };
}

function isWorth(stills: readonly Still[], { width, height }: Box): boolean {
  const effort = stills.reduce(
    (sum, one) => sum + one.effort * (one.box ? one.box.width * one.box.height : 0),
    0,
  );
  return effort >= WORTH * width * height;
}

function hasRoom(box: Box, now: number): boolean {
  let bytes = canvasBytes(box);
  for (const [key, { picture, at }] of grounds) {
    if (now - at > IDLE) grounds.delete(key);
    else if (picture) bytes += canvasBytes(picture.canvas);
  }
  return bytes <= MOST_BYTES;
}

/** Makes one picture of the lowest layers. What still lacks something is not kept. */
function keep(ctx: Ctx, ground: Ground, stills: readonly Still[], draw: (to: Ctx) => void): void {
  ground.count = 0;
  ground.waited = 0;
  const box = around(stills);
  if (!box || !isWorth(stills, box) || !hasRoom(box, ground.at)) return;
  const picture = ground.picture ?? document.createElement("canvas").getContext("2d")!;
  picture.canvas.width = box.width;
  picture.canvas.height = box.height;
  const { a, b, c, d, e, f } = ctx.getTransform();
  picture.setTransform(a, b, c, d, e - box.left, f - box.top);
  picture.imageSmoothingQuality = ctx.imageSmoothingQuality;
  Renderer.isLacking = false;
  Renderer.borrowing(() => draw(picture), picture);
  if (!Renderer.isLacking) Object.assign(ground, { picture, box, count: stills.length });
}

/** The lowest layers that are still, up to the first one that moves. */
function stillsOf(ctx: Ctx, plan: LayerSource, shown: readonly Layer[]): Still[] {
  const stills: Still[] = [];
  for (const layer of shown) {
    const still = stillOf(ctx, plan, layer);
    if (!still) break;
    stills.push(still);
  }
  return stills;
}

/** Where the lowest layers look as in the frame before, they are drawn as one picture. Answers how many they are. */
export function drawGround(ctx: Ctx, plan: LayerSource, shown: readonly Layer[]): number {
  const { purpose, isPiece, compStack } = Renderer;
  // A graphics card draws pictures faster than it is given new ones.
  if (purpose === "whole" || isPiece || hasCard()) return 0;
  const stills = stillsOf(ctx, plan, shown);
  const { a, b, c, d, e, f } = ctx.getTransform();
  const { width, height } = ctx.canvas;
  const target = [purpose, width, height, ctx.imageSmoothingQuality, a, b, c, d, e, f].join();
  const looks = stills.map(({ look }) => target + look);

  const key = compStack.at(-1)?.layer.rt ?? plan.comp;
  const before = grounds.get(key);
  const ground: Ground = { count: 0, waited: 0, ...before, looks, at: performance.now() };
  grounds.set(key, ground);
  const differs = looks.findIndex((look, i) => look !== before?.looks[i]);
  const same = differs < 0 ? looks.length : differs;
  const isMore = same > ground.count && (!ground.count || ++ground.waited > PATIENCE);
  if (same < ground.count || isMore) {
    keep(ctx, ground, stills.slice(0, same), (to) => {
      for (const layer of shown.slice(0, same)) plan.drawOne(to, layer);
    });
  }
  const { count, picture, box } = ground;
  if (count && picture && box) Renderer.paste(ctx, picture, box.left, box.top);
  return count;
}

memoryHolders.add({
  id: "grounds",
  kind: "buffers",
  bytes: () =>
    [...grounds.values()].reduce((sum, { picture }) => sum + (picture ? canvasBytes(picture.canvas) : 0), 0),
  free: () => grounds.clear(),
});

for (const event of [
  "layer:pixels",
  "history:changed",
  "project:changed",
  "graphics:lost",
  "graphics:restored",
] as const) {
  App.on(event, () => grounds.clear());
}
