import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { History } from "../../model/history/api";
import { dragNumber } from "../../ui/drag";
import { hasCard } from "../gpu";
import type { Box } from "../mesh/mesh";
import { MOVED, Renderer } from "./api";
import { COPIED, type LayerSource, type Still, stillOf, wholeBox } from "./looks";
import { giveBack, paste, type Sheet, SheetCache, sheetOf } from "./sheets";
import { around, isWorth, keyOf, targetOf } from "./still";

type Ctx = CanvasRenderingContext2D;

/** Layers that follow each other and rest, as one picture. */
interface Run extends Sheet {
  layers: readonly Layer[];
}

/** The picture of one layer that moves, and where the layer stood then. */
interface Own extends Sheet {
  shape: string;
  x: number;
  y: number;
}

/** A composition as it was drawn last. */
interface Held {
  target: string;
  stills: ReadonlyMap<Layer, Still | null>;
  runs: Run[];
  own: Map<Layer, Own>;
}

/** Milliseconds after which a hand that has moved something will hardly do so again. */
const IDLE = 10_000;
/** Screens show a canvas of so many pixels at less than half its size. */
const LARGE = 4_000_000;

/** While the hand moves on, the picture need not be as fine as in the end. */
const isHurried = (): boolean => History.open > 0 || dragNumber() > 0;

/** Something else than places has changed, or may have. */
function whenMoreChanges(forget: () => void): void {
  App.on("project:changed", ({ places }) => places || forget());
  for (const event of ["layer:pixels", "graphics:lost", "graphics:restored"] as const) App.on(event, forget);
}

const held = new SheetCache<Held>(({ runs, own }) => [...runs, ...own.values()], {
  id: "moving",
  until: whenMoreChanges,
});

/** A composition in which layers have only been moved since it was drawn last: what rests comes from pictures. */
class MovedFrame {
  readonly now: Held;
  readonly #before: Held | undefined;

  constructor(
    readonly key: object,
    readonly ctx: Ctx,
    readonly plan: LayerSource,
    readonly shown: readonly Layer[],
    last?: Held,
  ) {
    const target = `${targetOf(ctx)} ${plan.t}`;
    const stills = new Map(shown.map((layer) => [layer, stillOf(ctx, plan, layer)]));
    this.now = { target, stills, runs: [], own: new Map() };
    this.#before = last?.target === target ? last : undefined;
  }

  draw(): void {
    const { ctx, shown, now } = this;
    const before = this.#before;
    const isMoved = (layer: Layer) => this.now.stills.get(layer) && !this.#rests(layer);
    // What is inside a layer that moves lies elsewhere in each frame.
    const isInside = !before && Renderer.compStack.length > 0;
    if (isInside || !shown.some(isMoved)) {
      if (before) Object.assign(now, { runs: before.runs, own: before.own });
      this.#drawParts(ctx, shown);
      return;
    }
    for (let i = 0; i < shown.length; ) {
      const from = i;
      while (this.#rests(shown[i])) i++;
      if (i > from) this.#drawRun(shown.slice(from, i));
      else if (this.#drawShifted(shown[i]!)) i++;
      else this.#drawMoving(shown[i++]!);
    }
  }

  #drawMoving(layer: Layer): void {
    const { ctx, plan } = this;
    const { width, height } = ctx.canvas;
    if (!isHurried() || hasCard() || plan.hasPass(layer)) plan.drawOne(ctx, layer);
    else if (width * height > LARGE) this.#drawHalved(layer);
    else {
      ctx.save();
      ctx.imageSmoothingQuality = "low";
      plan.drawOne(ctx, layer);
      ctx.restore();
    }
  }

  /** At half its size the layer has a quarter of the pixels to be turned, masked and graded. */
  #drawHalved(layer: Layer): void {
    const { ctx, plan } = this;
    const { width, height } = ctx.canvas;
    Renderer.borrowing(() => {
      const half = Renderer.canvas(Math.ceil(width / 2), Math.ceil(height / 2));
      half.setTransform(new DOMMatrix().scale(0.5).multiply(ctx.getTransform()));
      half.imageSmoothingQuality = "low";
      plan.drawOne(half, layer);
      ctx.save();
      ctx.setTransform(2, 0, 0, 2, 0, 0);
      ctx.imageSmoothingEnabled = false;
      ctx.drawImage(half.canvas, 0, 0);
      ctx.restore();
    }, ctx);
  }

  #rests(layer?: Layer): boolean {
    const look = layer && this.now.stills.get(layer)?.look;
    if (!look) return false;
    if (this.#before) return this.#before.stills.get(layer)?.look === look;
    // In the first frame nothing is known yet but what the hand holds.
    const moving = [layer, ...Renderer.carriersOf(layer, this.plan.t)];
    return !moving.some(({ id }) => App.state.selection.includes(id));
  }

  /** What this frame keeps so far takes its place in memory. */
  count(): void {
    // Whoever draws may have asked for a whole new frame.
    if (held.at(this.key) === this.now) held.hold(this.key, this.now);
  }

  #sheet(box: Box, draw: (to: Ctx) => void): Sheet | null {
    this.count();
    return sheetOf(this.ctx, box, draw);
  }

  /** Draws layers that rest, as far as possible from the pictures that there are of some of them. */
  #drawParts(to: Ctx, layers: readonly Layer[]): void {
    const [x, y] = [
      to.getTransform().e - this.ctx.getTransform().e,
      to.getTransform().f - this.ctx.getTransform().f,
    ];
    Renderer.within({ isMoving: false }, () => {
      for (let i = 0; i < layers.length; ) {
        const run = this.#before?.runs.find((one) => one.layers.every((layer, k) => layer === layers[i + k]));
        if (run) paste(to, run, x, y);
        else this.plan.drawOne(to, layers[i]!);
        i += run?.layers.length ?? 1;
      }
    });
  }

  #drawRun(layers: readonly Layer[]): void {
    const isSame = (one: Run) =>
      one.layers.length === layers.length && one.layers.every((layer, i) => layer === layers[i]);
    let run = this.#before?.runs.find(isSame);
    const stills = layers.map((layer) => this.now.stills.get(layer)!);
    const box = !run && around(stills);
    if (box && isWorth(stills, box)) {
      const sheet = this.#sheet(box, (to) => this.#drawParts(to, layers));
      if (sheet) run = { ...sheet, layers };
    }
    if (run) {
      this.now.runs.push(run);
      paste(this.ctx, run);
    } else this.#drawParts(this.ctx, layers);
  }

  /** A layer that was only shifted shows the pixels that it had, on whole ones: to mix them takes ten times longer. */
  #drawShifted(layer: Layer): boolean {
    const { shape, effort } = this.now.stills.get(layer) ?? {};
    const isShifted = shape && shape === this.#before?.stills.get(layer)?.shape;
    if (!isShifted || effort === COPIED || layer.matte?.src || !isHurried()) return false;
    const place = wholeBox(this.ctx, layer, this.plan.t);
    if (!place) return false;
    let own = this.#before.own.get(layer);
    if (own?.shape !== shape) {
      const sheet = this.#sheet(place.box, (to) => this.#drawParts(to, [layer]));
      if (!sheet) return false;
      own = { ...sheet, shape, x: place.x, y: place.y };
    }
    this.now.own.set(layer, own);
    paste(this.ctx, own, Math.round(place.x - own.x), Math.round(place.y - own.y));
    return true;
  }
}

export const forgetMoved = (): void => held.clear();

const forgetLater = util.debounce(forgetMoved, IDLE);

export function drawMoved(ctx: Ctx, plan: LayerSource, shown: readonly Layer[]): void {
  const key = keyOf(plan);
  const last = held.get(key) && held.take(key);
  const frame = new MovedFrame(key, ctx, plan, shown, last);
  held.hold(key, frame.now);
  frame.draw();
  frame.count();
  if (last) giveBack(held.sheetsOf(last), held.sheetsOf(frame.now));
  forgetLater();
}

App.on("drag:ended", () => held.size && Renderer.request(MOVED));
