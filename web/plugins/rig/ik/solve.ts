import { App } from "../../../core/app";
import type { Layer, Matrix } from "../../../core/records";
import { type Point, Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import type { IKApi } from "./api";
import { IK, type IKChain } from "./api";
import { solveTwoBones } from "./two-bones";

const DEGREES = 180 / Math.PI;

/** Chains being solved: the states that a solve reads are those of the pose without it. */
const busy = new Set<string>();

export const apply = ([a, b, c, d, e, f]: Matrix, [x, y]: readonly number[]): Point => ({
  x: a * x! + c * y! + e,
  y: b * x! + d * y! + f,
});

function turns({ a, b, c, k }: IKChain, target: Layer, t: number) {
  const upper = Renderer.layerState(a, t);
  const lower = Renderer.layerState(b, t);
  const outer = Renderer.forChildren(a, Renderer.localMatrix(a, t, upper));
  const inner = Renderer.localMatrix(b, t, lower);
  const tip = c ? (Anim.value(c, "pos", t) as number[]) : (k.tip ?? [0, 0]);
  const goal = Renderer.anchorWorld(target, t);
  const solved = solveTwoBones({
    shoulder: { x: upper.pos[0], y: upper.pos[1] },
    elbow: apply(outer, lower.pos),
    wrist: apply(Renderer.mulMat(outer, c ? Renderer.forChildren(b, inner) : inner), tip),
    target: apply(Renderer.invMat(Renderer.parentMatrix(a, t)), [goal.x, goal.y]),
    flip: k.flip,
  });
  if (!solved) return null;
  // The lower segment turns inside the upper one's space, which may be mirrored.
  const mirrored = outer[0] * outer[3] - outer[1] * outer[2] < 0;
  return { da: solved[0] * DEGREES, db: solved[1] * DEGREES * (mirrored ? -1 : 1) };
}

export const solving = {
  chainOf(b) {
    const { ik: k } = b;
    if (!k) return null;
    const layers = Renderer.curLayers();
    const find = (id: string | null) => layers.find((layer) => layer.id === id) ?? null;
    const a = find(k.upper);
    if (!a || b.parent !== a.id) return null;
    const end = find(k.end);
    return { a, b, c: end?.parent === b.id ? end : null, target: find(k.target), k };
  },

  solve(b, t = App.state.time) {
    const chain = b.ik && !busy.has(b.id) && b.ik.on !== false ? IK.chainOf(b) : null;
    if (!chain?.target) return null;
    busy.add(b.id);
    try {
      return turns(chain, chain.target, t);
    } finally {
      busy.delete(b.id);
    }
  },

  redirect(layer) {
    if (!layer) return layer;
    for (const lower of App.project.layers) {
      const chain = lower.ik && lower.ik.on !== false ? IK.chainOf(lower) : null;
      if (!chain?.target || chain.target.locked) continue;
      if (layer === chain.b || layer === chain.c) return chain.target;
    }
    return layer;
  },
} satisfies Partial<IKApi>;

/** Turns the two segments on top of their own rotation, which stays as it was keyed. */
export function bend(layer: Layer, t: number, state: { rot: number }): void {
  if (layer.ik) {
    state.rot += IK.solve(layer, t)?.db ?? 0;
  } else if (layer.ikLower) {
    const lower = Renderer.curLayers().find((one) => one.id === layer.ikLower);
    if (lower && IK.chainOf(lower)?.a === layer) state.rot += IK.solve(lower, t)?.da ?? 0;
  }
}
