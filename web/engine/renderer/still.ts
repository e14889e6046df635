import type { Layer } from "../../core/records";
import { hasCard } from "../gpu";
import type { Box } from "../mesh/mesh";
import { Renderer } from "./api";
import { type LayerSource, type Still, stillOf, whenLooksChange } from "./looks";
import { giveBack, paste, type Sheet, SheetCache, sheetOf } from "./sheets";

type Ctx = CanvasRenderingContext2D;

/** The lowest layers of a composition where it was drawn last. */
interface Ground {
  sheet: Sheet | null;
  looks: string[];
  /** So many of them are in the picture. */
  count: number;
  /** Frames since more of them might have been kept. */
  waited: number;
}

/** To draw the layers takes so many times longer than their picture, or it is not worth its memory. */
const WORTH = 1.5;
/** What rests only now and then is drawn: its picture would have to be made again and again. */
const PATIENCE = 10;

const grounds = new SheetCache<Ground>(({ sheet }) => (sheet ? [sheet] : []), {
  id: "grounds",
  until: whenLooksChange,
});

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

/** Makes one picture of the lowest layers. */
function keep(ctx: Ctx, ground: Ground, stills: readonly Still[], draw: (to: Ctx) => void): void {
  if (ground.sheet) giveBack([ground.sheet]);
  Object.assign(ground, { count: 0, waited: 0, sheet: null });
  const box = around(stills);
  if (!box || !isWorth(stills, box)) return;
  ground.sheet = sheetOf(ctx, box, draw);
  if (ground.sheet) ground.count = stills.length;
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
  const ground = grounds.get(key) ?? { sheet: null, looks: [], count: 0, waited: 0 };
  const differs = looks.findIndex((look, i) => look !== ground.looks[i]);
  const same = differs < 0 ? looks.length : differs;
  ground.looks = looks;
  const isMore = same > ground.count && (!ground.count || ++ground.waited > PATIENCE);
  if (same < ground.count || isMore) {
    keep(ctx, ground, stills.slice(0, same), (to) => {
      for (const layer of shown.slice(0, same)) plan.drawOne(to, layer);
    });
  }
  grounds.hold(key, ground);
  if (ground.sheet) paste(ctx, ground.sheet);
  return ground.count;
}
