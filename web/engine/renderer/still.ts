import { App } from "../../core/app";
import { canvasBytes, memoryHolders } from "../../core/memory";
import type { Layer } from "../../core/records";
import { hasCard } from "../gpu";
import type { Box } from "../mesh/mesh";
import { Renderer } from "./api";
import { type LayerSource, type Still, stillOf } from "./looks";

type Ctx = CanvasRenderingContext2D;

/** Several layers as one picture, and its place on the canvas. */
export interface Sheet {
  picture: Ctx;
  box: Box;
}

/** The lowest layers of a composition where it was drawn last. */
interface Ground extends Partial<Sheet> {
  looks: string[];
  /** So many of them are in the picture. */
  count: number;
  /** Frames since more of them might have been kept. */
  waited: number;
  at: number;
}

/** To draw the layers takes so many times longer than their picture, or it is not worth its memory. */
const WORTH = 1.5;
/** What rests only now and then is drawn: its picture would have to be made again and again. */
const PATIENCE = 10;
export const MOST_BYTES = 1 << 27;
const IDLE = 1000;

const grounds = new Map<object, Ground>();

/** The place of all of them. */
export function around(stills: readonly Still[]): Box | null {
  const boxes = stills.flatMap(({ box }) => box ?? []);
  if (!boxes.length) return null;
  const left = Math.min(...boxes.map((box) => box.left));
  const top = Math.min(...boxes.map((box) => box.top));
  const right = Math.max(...boxes.map((box) => box.left + box.width));
  const bottom = Math.max(...boxes.map((box) => box.top + box.height));
  return { left, top, width: right - left, height: bottom - top };
}

/** To draw them takes enough longer than their picture would. */
export function isWorth(stills: readonly Still[], { width, height }: Box): boolean {
  const effort = stills.reduce(
    (sum, one) => sum + one.effort * (one.box ? one.box.width * one.box.height : 0),
    0,
  );
  return effort >= WORTH * width * height;
}

function bytesKept(now: number): number {
  let bytes = 0;
  for (const [key, { picture, at }] of grounds) {
    if (now - at > IDLE) grounds.delete(key);
    else if (picture) bytes += canvasBytes(picture.canvas);
  }
  return bytes;
}

/** Draws what lies in a place of the canvas on an empty one; null when it still lacks something. */
export function sheetOf(ctx: Ctx, box: Box, picture: Ctx, draw: (to: Ctx) => void): Sheet | null {
  const { a, b, c, d, e, f } = ctx.getTransform();
  picture.setTransform(a, b, c, d, e - box.left, f - box.top);
  picture.imageSmoothingQuality = ctx.imageSmoothingQuality;
  Renderer.isLacking = false;
  Renderer.borrowing(() => draw(picture), picture);
  return Renderer.isLacking ? null : { picture, box };
}

/** Makes one picture of the lowest layers. */
function keep(ctx: Ctx, ground: Ground, stills: readonly Still[], draw: (to: Ctx) => void): void {
  ground.count = 0;
  ground.waited = 0;
  const box = around(stills);
  if (!box || !isWorth(stills, box) || bytesKept(ground.at) + canvasBytes(box) > MOST_BYTES) return;
  const picture = ground.picture ?? document.createElement("canvas").getContext("2d")!;
  picture.canvas.width = box.width;
  picture.canvas.height = box.height;
  const sheet = sheetOf(ctx, box, picture, draw);
  if (sheet) Object.assign(ground, sheet, { count: stills.length });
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

/** What is drawn looks otherwise on another canvas. */
export function targetOf(ctx: Ctx): string {
  const { a, b, c, d, e, f } = ctx.getTransform();
  const { width, height } = ctx.canvas;
  return [Renderer.purpose, width, height, ctx.imageSmoothingQuality, a, b, c, d, e, f].join();
}

/** The layer through which the composition is seen, or itself. */
export const keyOf = ({ comp }: LayerSource): object => Renderer.compStack.at(-1)?.layer.rt ?? comp;

/** Where the lowest layers look as in the frame before, they are drawn as one picture. Answers how many they are. */
export function drawGround(ctx: Ctx, plan: LayerSource, shown: readonly Layer[]): number {
  const { purpose, isPiece } = Renderer;
  // A graphics card draws pictures faster than it is given new ones.
  if (purpose === "whole" || isPiece || hasCard()) return 0;
  const stills = stillsOf(ctx, plan, shown);
  const target = targetOf(ctx);
  const looks = stills.map(({ look }) => target + look);

  const key = keyOf(plan);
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
