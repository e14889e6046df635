import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim, accessors } from "../../../model/anim/api";
import type { PathPoint } from "../../../model/path/bezier";
import {
  type PlanOp,
  type RevealPhase,
  type RevealState,
  Whiteboard,
  type WhiteboardApi,
  type WhiteboardPlan,
} from "../whiteboard-api";
import { between, pointAlong } from "./plan/track";
import { isOn } from "./settings";

export const PROP = "wbProg";
export const PROP_LABEL = "Vẽ tay: tiến độ";

/**
 * At the end of the animation, an animated hand has finished drawing and leaves the picture. This is the fraction of the
 * animation's duration for leaving.
 */
export const OUT = 0.06;
/** Distance by which an animated hand moves away from a finished picture, as a fraction of the picture's size. */
const LEAVING_DISTANCE = 0.9;

accessors.add({
  id: "whiteboard",
  dim: 1,
  match: (prop) => prop === PROP,
  get: ({ wbProg = 100 }) => wbProg,
  set(layer, _prop, value) {
    layer.wbProg = util.clamp(Number(value) || 0, 0, 100);
  },
  label: () => PROP_LABEL,
  list: (layer) => (isOn(layer) ? [{ prop: PROP, label: PROP_LABEL }] : []),
});

/** Returns how much of the layer an animated hand has drawn at the time `t`, from 0 to 1. */
export const progressAt = (layer: Layer, t: number): number =>
  util.clamp((Number(Anim.value(layer, PROP, t)) || 0) / 100, 0, 1);

/**
 * Returns the index of the pen movement that takes place when the fraction `u` of the drawing time has passed.
 * Returns −1 if there are no pen movements.
 */
export function opIndexAt({ ops }: WhiteboardPlan, u: number): number {
  let [low, high] = [0, ops.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ops[middle]!.t0 <= u) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}

export function phaseOf(plan: WhiteboardPlan | null, prog: number): RevealState {
  const state = (phase: RevealPhase, u: number) => ({ prog, phase, u });
  if (prog <= 0) return state("none", 0);
  if (prog >= 1) return state("done", 1);
  if (prog > 1 - OUT) return state("out", (prog - (1 - OUT)) / OUT);
  const u = prog / (1 - OUT);
  return state(plan?.ops[opIndexAt(plan, u)]?.k === "fill" ? "fill" : "draw", u);
}

/**
 * Returns how much of a pen movement is finished, from 0 to 1. `u` is the fraction of the drawing time that has
 * passed. `t0` and `w` are the start and duration of the movement, as fractions of this time.
 */
export const finishedShareOf = ({ t0, w }: PlanOp, u: number): number =>
  util.clamp((u - t0) / Math.max(1e-9, w), 0, 1);

export function penTipAt(plan: WhiteboardPlan, { phase, u }: RevealState): PathPoint {
  const { w, h, ops, end } = plan;
  if (phase === "out") return [end[0] + LEAVING_DISTANCE * w * u * u, end[1] + LEAVING_DISTANCE * h * u * u];
  const op = ops[opIndexAt(plan, u)];
  if (!op) return [-w / 2, -h / 2];
  const finishedShare = finishedShareOf(op, u);
  if (op.k === "jump") return between(op.a, op.b, finishedShare);
  return pointAlong(op.k === "fill" ? op.z : op, finishedShare * op.len).p;
}

export const progress = {
  stateAt: (layer, t) => phaseOf(isOn(layer) ? Whiteboard.plan(layer, t) : null, progressAt(layer, t)),

  tipAt(layer, t) {
    const prog = progressAt(layer, t);
    if (!isOn(layer) || prog <= 0 || prog >= 1) return null;
    const plan = Whiteboard.plan(layer, t);
    // Without a picture, there is nothing to draw. Don't ask `srcOf` for the picture of a shape layer: it always
    // exists, and creating it only for this check would be slow.
    if (!plan || !(App.Shape?.isShape(layer) || Whiteboard.srcOf(layer, t, plan))) return null;
    const [x, y] = penTipAt(plan, phaseOf(plan, prog));
    const [left, top] = plan.at ?? [0, 0];
    return [x + left, y + top];
  },

  hands: () => App.WBHands?.list ?? [],
} satisfies Partial<WhiteboardApi>;
