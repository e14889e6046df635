/*
 * Brings colour corrections into rendering in two ways. An ordinary layer passes through a draw
 * stage, which lets the later stages draw into a separate canvas, corrects that and pastes it.
 * Adjustment layers draw nothing themselves: a planner wraps them around everything below or
 * around chosen layers, and gradeUnder then corrects what has been drawn so far. Both ways confine
 * the work to the layer's box and stop if there is none.
 */
import type { Composition, Layer } from "../../../core/records";
import { type CompPlan, drawStages, planners, Renderer } from "../../../engine/renderer/api";
import { frameSources } from "../../../model/project/api";
import type { ColorApi } from "../grade-api";
import { AdjLayer, Color } from "../grade-api";
import { keepPicture, keptPicture, lookValuesOf } from "./kept";

type Ctx = CanvasRenderingContext2D;

const OPAQUE = 1 - 1e-4;
const TURNED = 1e-3;
const SCALED = 1e-2;
/**
 * In a composition 1921 wide the centre is 960.5, so a layer at 960 is off by 0.5 and still counts
 * as centred.
 */
const MOVED = 0.6;
const RESIZED = 1;

/**
 * Creates a canvas whose colours will be corrected. If the processor corrects them, the canvas is kept in main
 * memory, where the processor can read pixels quickly.
 */
const gradedCanvas = (like: Ctx): Ctx => Renderer.canvasLike(like, { read: Color.backend() === "pixel" });

drawStages.add({
  id: "grade",
  order: 20,
  // Adjustment layers are left out because the planner below applies them to other layers' pixels.
  needed: ({ layer, t }) => layer.type !== "adjustment" && Color.needed(layer, t),
  run(ctx, draw, next) {
    const { layer, t } = draw;
    const box = Renderer.boxOn(ctx, layer, t);
    if (box === null) return;
    const grade = Color.gradeAt(layer, t);
    // Without a look, a picture is neither searched for nor kept. Correction on the card takes
    // that route.
    const look = Color.backend() === "pixel" && !Renderer.isPiece ? lookValuesOf(ctx, draw, grade) : null;
    const known = look && keptPicture(layer, look);
    const graded = known ?? gradedCanvas(ctx);
    if (!known) {
      // The content must be in the canvas before applyCanvas runs, since the correction changes
      // only pixels that are already there.
      const missing = Renderer.missingAfter(() => next(graded));
      Color.applyCanvas(graded, grade, { box });
      // The picture is kept after its correction, so a later frame that finds it pastes it without
      // correcting it twice.
      if (look) keepPicture(layer, look, graded, missing);
    }
    Renderer.paste(ctx, graded);
  },
  look: ({ layer, t }) => Color.gradeAt(layer, t),
});

/** Corrects the colours below an adjustment layer, as strongly as the layer covers each pixel. */
function gradeUnder(ctx: Ctx, layer: Layer, t: number, comp: Composition): void {
  const grade = Color.gradeAt(layer, t);
  const box = Renderer.boxOn(ctx, layer, t);
  if (box === null) return;
  if (Color.isFullFrame(layer, t, comp)) {
    Color.applyCanvas(ctx, grade, { box });
    return;
  }
  // The alpha of this canvas becomes the strength: where the layer covers a pixel by half, the
  // pixel moves halfway to its corrected colour.
  const coverage = gradedCanvas(ctx);
  Renderer.drawCoverage(coverage, layer, t);
  Color.applyCanvas(ctx, grade, { mask: coverage.canvas, box });
}

const effective = (layer: Layer, t: number): boolean =>
  Color.needed(layer, t) && Renderer.layerState(layer, t).opacity > 0;

/**
 * The user can limit an adjustment layer to chosen layers. Returns each chosen layer with the adjustment layers that
 * affect it, the nearest one above it first.
 */
function adjustmentsByTarget({ layers, t }: CompPlan, adjustments: readonly Layer[]): Map<Layer, Layer[]> {
  const found = new Map<Layer, Layer[]>();
  for (const one of adjustments) {
    const targets = new Set(AdjLayer.targets(one));
    if (!targets.size || !effective(one, t)) continue;
    // Layers are listed from top to bottom, so the slice holds those below the adjustment. A
    // chosen layer above it stays unaffected.
    for (const layer of layers.slice(layers.indexOf(one) + 1)) {
      // Going down the list, each further adjustment is put in front. With high, low and their
      // target a, the list for a grows from [high] to [low, high], so low corrects first.
      if (targets.has(layer.id)) found.set(layer, [one, ...(found.get(layer) ?? [])]);
    }
  }
  return found;
}

planners.add({
  id: "adjustment",
  plan(plan) {
    const { comp, layers, t } = plan;
    const all = layers.filter(({ type }) => type === "adjustment");
    for (const layer of all) plan.hidden.add(layer);
    const active = all.filter((layer) => layer.visible && Renderer.isActive(layer, t));
    for (const layer of active) {
      if (AdjLayer.mode(layer) === "all") {
        plan.isApart = true;
        plan.around(layer, (ctx) => Color.applyAdjustment(ctx, layer, t, comp));
      }
    }
    const selective = active.filter((layer) => AdjLayer.mode(layer) === "sel");
    for (const [layer, adjustments] of adjustmentsByTarget(plan, selective)) {
      plan.around(layer, (ctx, draw) => {
        // The target gets a canvas of its own, so the corrections can't reach the layers already
        // drawn in ctx.
        const own = gradedCanvas(ctx);
        draw(own);
        for (const one of adjustments) gradeUnder(own, one, t, comp);
        Renderer.paste(ctx, own);
      });
    }
  },
});

const near = (a: number, b: number, distance: number) => Math.abs(a - b) <= distance;

export const adjusting = {
  adjMode: (layer) => AdjLayer.mode(layer),

  // True means that the correction can do without a mask. When in doubt the answer is false: that
  // costs a coverage canvas, while a wrong true would correct pixels the layer doesn't cover.
  isFullFrame(layer, t, comp) {
    const isHung =
      layer.inherited || Renderer.parentOf(layer, t) || frameSources.first((frame) => frame.matrix(layer, t));
    if (layer.flipH || layer.flipV || isHung || !Renderer.isPlain(layer, t)) return false;
    const { opacity, rot, scale, pos, anchor } = Renderer.layerState(layer, t);
    const { w, h } = Renderer.layerSize(layer, t);
    return (
      opacity >= OPAQUE &&
      near(rot, 0, TURNED) &&
      scale.every((side) => near(side, 100, SCALED)) &&
      anchor.every((side) => near(side, 0, MOVED)) &&
      near(pos[0], comp.width / 2, MOVED) &&
      near(pos[1], comp.height / 2, MOVED) &&
      near(w, comp.width, RESIZED) &&
      near(h, comp.height, RESIZED)
    );
  },

  applyAdjustment(ctx, layer, t, comp) {
    if (effective(layer, t)) gradeUnder(ctx, layer, t, comp);
  },
} satisfies Partial<ColorApi>;
