import { App } from "../../../core/app";
import { invMat, mulMat, type Pair, pointAt } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { pieceAt } from "../../../model/pieces";
import { Tracks } from "../../../model/tracks/api";
import type { IKApi } from "../ik-api";
import { IK, type IKChain } from "../ik-api";
import { solveTwoBones } from "./two-bones";

const DEGREES = 180 / Math.PI;

/** Chains that are being solved. Meanwhile, the layers must report their pose without inverse kinematics. */
const chainsBeingSolved = new Set<string>();

function turns({ a, b, c, k }: IKChain, target: Layer, t: number) {
  const upper = Renderer.layerState(a, t);
  const lower = Renderer.layerState(b, t);
  const outer = Renderer.forChildren(a, Renderer.localMatrix(a, t, upper));
  const inner = Renderer.localMatrix(b, t, lower);
  const tip = c ? (Anim.value(c, "pos", t) as Pair) : (k.tip ?? [0, 0]);
  const goal = Renderer.anchorWorld(target, t);
  const solved = solveTwoBones({
    shoulder: { x: upper.pos[0], y: upper.pos[1] },
    elbow: pointAt(outer, ...lower.pos),
    wrist: pointAt(mulMat(outer, c ? Renderer.forChildren(b, inner) : inner), ...tip),
    target: pointAt(invMat(Renderer.parentMatrix(a, t)), goal.x, goal.y),
    flip: k.flip,
  });
  if (!solved) return null;
  // The lower segment rotates in the coordinates of the upper one, which may be mirrored.
  const mirrored = outer[0] * outer[3] - outer[1] * outer[2] < 0;
  return { da: solved[0] * DEGREES, db: solved[1] * DEGREES * (mirrored ? -1 : 1) };
}

const find = (id: string | null | undefined): Layer | null =>
  Renderer.curLayers().find((layer) => layer.id === id) ?? null;

/**
 * Returns the layers that may play the role of the given one at a time: the piece of a cut clip, the next clip of its
 * row, and the layer itself.
 */
function partsOf(id: string | null | undefined, t: number): Layer[] {
  const named = find(id);
  if (!named) return [];
  const layers = Renderer.curLayers();
  const piece = pieceAt(named, t, layers);
  const shown = named.row && piece === named ? Tracks.activeClip(named.row, t, layers) : null;
  return [shown?.type === named.type ? shown : piece, named];
}

export const solving = {
  chainOf(b, t = App.state.time) {
    const { ik: k } = b;
    const a = k && Renderer.parentOf(b, t);
    if (!a || !(partsOf(k.upper, t).includes(a) || a.ikLower === b.id)) return null;
    const ends = k.end && !find(k.end) ? Renderer.curLayers() : partsOf(k.end, t);
    const c = ends.find((one) => Renderer.parentOf(one, t) === b) ?? null;
    return { a, b, c, target: partsOf(k.target, t)[0] ?? null, k };
  },

  solve(b, t = App.state.time) {
    const chain = b.ik && !chainsBeingSolved.has(b.id) && b.ik.on !== false ? IK.chainOf(b, t) : null;
    if (!chain?.target) return null;
    chainsBeingSolved.add(b.id);
    try {
      return turns(chain, chain.target, t);
    } finally {
      chainsBeingSolved.delete(b.id);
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

/** After a cut, makes each piece refer to the layers of its own time. Any other piece can then be deleted. */
export function nameParts(): void {
  for (const b of App.project.layers) {
    const chain = b.ik && IK.chainOf(b, b.start);
    if (!chain) continue;
    const { a, c, target, k } = chain;
    const known = find(a.ikLower);
    if (!known || Renderer.parentOf(known, known.start) !== a) a.ikLower = b.id;
    const now = { upper: a.id, end: c?.id ?? k.end, target: target?.id ?? k.target };
    if (Object.entries(now).some(([part, id]) => k[part as keyof typeof now] !== id)) b.ik = { ...k, ...now };
  }
}

/** Rotates a segment in addition to its own rotation. Its keyframes don't change. */
export function bend(layer: Layer, t: number, state: { rot: number }): void {
  if (layer.ik) {
    state.rot += IK.solve(layer, t)?.db ?? 0;
  } else if (layer.ikLower) {
    const lower = partsOf(layer.ikLower, t).find((one) => IK.chainOf(one, t)?.a === layer);
    if (lower) state.rot += IK.solve(lower, t)?.da ?? 0;
  }
}

/** Whether an active chain controls the layer at any time. */
export function isBent(layer: Layer): boolean {
  const lower = layer.ik ? layer : find(layer.ikLower);
  return Boolean(lower?.ik?.target && lower.ik.on !== false);
}
