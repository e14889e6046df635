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

/**
 * Ids of the lower segments whose chains are being calculated. Meanwhile, the layers of these chains must report
 * their pose without inverse kinematics.
 */
const chainsBeingSolved = new Set<string>();

function rotationsOfChain({ a: upperLayer, b: lowerLayer, c: end, k }: IKChain, target: Layer, t: number) {
  const upper = Renderer.layerState(upperLayer, t);
  const lower = Renderer.layerState(lowerLayer, t);
  const outer = Renderer.forChildren(upperLayer, Renderer.localMatrix(upperLayer, t, upper));
  const inner = Renderer.localMatrix(lowerLayer, t, lower);
  const tip = end ? (Anim.value(end, "pos", t) as Pair) : (k.tip ?? [0, 0]);
  const goal = Renderer.anchorWorld(target, t);
  const solved = solveTwoBones({
    shoulder: { x: upper.pos[0], y: upper.pos[1] },
    elbow: pointAt(outer, ...lower.pos),
    wrist: pointAt(mulMat(outer, end ? Renderer.forChildren(lowerLayer, inner) : inner), ...tip),
    target: pointAt(invMat(Renderer.parentMatrix(upperLayer, t)), goal.x, goal.y),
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
 * Returns the layers that can stand for the layer `id` of an inverse kinematics chain at the time `t`. If the layer
 * was cut into several clips or shares its timeline row with others, the clip shown at this time comes first. The
 * layer itself follows.
 */
function layersStandingFor(id: string | null | undefined, t: number): Layer[] {
  const named = find(id);
  if (!named) return [];
  const layers = Renderer.curLayers();
  const piece = pieceAt(named, t, layers);
  const shown = named.row && piece === named ? Tracks.activeClip(named.row, t, layers) : null;
  return [shown?.type === named.type ? shown : piece, named];
}

export const solving = {
  chainOf(lower, t = App.state.time) {
    const { ik: k } = lower;
    const a = k && Renderer.parentOf(lower, t);
    if (!a || !(layersStandingFor(k.upper, t).includes(a) || a.ikLower === lower.id)) return null;
    const ends = k.end && !find(k.end) ? Renderer.curLayers() : layersStandingFor(k.end, t);
    const end = ends.find((one) => Renderer.parentOf(one, t) === lower) ?? null;
    return { a, b: lower, c: end, target: layersStandingFor(k.target, t)[0] ?? null, k };
  },

  solve(lower, t = App.state.time) {
    const chain =
      lower.ik && !chainsBeingSolved.has(lower.id) && lower.ik.on !== false ? IK.chainOf(lower, t) : null;
    if (!chain?.target) return null;
    chainsBeingSolved.add(lower.id);
    try {
      return rotationsOfChain(chain, chain.target, t);
    } finally {
      chainsBeingSolved.delete(lower.id);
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

/**
 * After a cut, makes each inverse kinematics chain refer to the clips that are shown at the same time. Clips on the
 * other side of the cut can then be deleted.
 */
export function updateChainReferences(): void {
  for (const lower of App.project.layers) {
    const chain = lower.ik && IK.chainOf(lower, lower.start);
    if (!chain) continue;
    const { a: upper, c: end, target, k } = chain;
    const known = find(upper.ikLower);
    if (!known || Renderer.parentOf(known, known.start) !== upper) upper.ikLower = lower.id;
    const now = { upper: upper.id, end: end?.id ?? k.end, target: target?.id ?? k.target };
    if (Object.entries(now).some(([part, id]) => k[part as keyof typeof now] !== id))
      lower.ik = { ...k, ...now };
  }
}

/**
 * Adds the rotation that inverse kinematics needs to the state of a segment, such as a forearm. The keyframes of the
 * segment don't change.
 */
export function bend(layer: Layer, t: number, state: { rot: number }): void {
  if (layer.ik) {
    state.rot += IK.solve(layer, t)?.db ?? 0;
  } else if (layer.ikLower) {
    const lower = layersStandingFor(layer.ikLower, t).find((one) => IK.chainOf(one, t)?.a === layer);
    if (lower) state.rot += IK.solve(lower, t)?.da ?? 0;
  }
}

/** Whether inverse kinematics is switched on for the layer. */
export function isBent(layer: Layer): boolean {
  const lower = layer.ik ? layer : find(layer.ikLower);
  return Boolean(lower?.ik?.target && lower.ik.on !== false);
}
