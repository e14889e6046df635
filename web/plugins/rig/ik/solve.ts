import { App } from "../../../core/app";
import { invMat, mulMat, type Pair, pointAt } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { momentOf } from "../../../model/moment";
import { isPiece, pieceAt } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { Tracks } from "../../../model/tracks/api";
import type { IKApi } from "../ik-api";
import { IK, type IKChain } from "../ik-api";
import { solveTwoBones } from "./two-bones";

const DEGREES = 180 / Math.PI;

/**
 * Limbs whose rotations are being calculated now. Each is represented by the id of its lower segment, such as the
 * forearm. While a limb is in this set, its layers are positioned without inverse kinematics, so that the calculation
 * doesn't call itself.
 */
const limbsBeingSolved = new Set<string>();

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
  // The lower part of a limb rotates in the coordinates of the upper part. If these are mirrored, the lower part must
  // rotate the other way round. `da` is the upper part's rotation in degrees, `db` the lower part's.
  const mirrored = outer[0] * outer[3] - outer[1] * outer[2] < 0;
  return { da: solved[0] * DEGREES, db: solved[1] * DEGREES * (mirrored ? -1 : 1) };
}

const find = (id: string | null | undefined): Layer | null =>
  Renderer.curLayers().find((layer) => layer.id === id) ?? null;

/**
 * Finds a layer of a limb by its id. If the layer was cut into several clips, only one of them has this id, but
 * another one may be shown at the time `t`. Returns both: first the clip that is shown, then the one with the id.
 */
function shownClipAndLayer(id: string | null | undefined, t: number): Layer[] {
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
    if (!a || !(shownClipAndLayer(k.upper, t).includes(a) || a.ikLower === lower.id)) return null;
    const end = shownClipAndLayer(k.end, t).find((one) => Renderer.parentOf(one, t) === lower) ?? null;
    return { a, b: lower, c: end, target: shownClipAndLayer(k.target, t)[0] ?? null, k };
  },

  solve(lower, t = App.state.time) {
    const chain =
      lower.ik && !limbsBeingSolved.has(lower.id) && lower.ik.on !== false ? IK.chainOf(lower, t) : null;
    if (!chain?.target) return null;
    limbsBeingSolved.add(lower.id);
    try {
      return rotationsOfChain(chain, chain.target, t);
    } finally {
      limbsBeingSolved.delete(lower.id);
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
 * Position of a limb's wrist in the coordinates of its lower segment (`lowerId`), at a time `t` at which this segment
 * is shown.
 */
interface Wrist {
  lowerId: string;
  tip: Pair;
  t: number;
}

/**
 * Returns the wrists of all limbs that end with a layer of their own, such as a hand. Called before each edit,
 * because the edit may delete or replace the hand, and `keepWrists` then needs to know where the wrist was.
 *
 * The layer of the forearm or lower leg (`lower`) stores the settings of the limb in `ik`.
 */
export const wristsNow = (): Wrist[] =>
  App.project.layers.flatMap((lower) => {
    if (!lower.ik) return [];
    const t = momentOf(lower);
    const end = IK.chainOf(lower, t)?.c;
    return end ? [{ lowerId: lower.id, tip: Anim.value(end, "pos", t) as Pair, t }] : [];
  });

/**
 * Keeps limbs in place whose hand was removed by an edit: the hand's former position becomes the end of the limb
 * (`tip`). The edit may also have moved the limb to another composition.
 */
function keepWrists(before: readonly Wrist[]): void {
  for (const { lowerId, tip, t } of before) {
    const lower = App.findLayer(lowerId);
    const cur = Project.getCompData(Project.compIdOf(lower));
    const chainAt = (time: number) => lower && Renderer.within({ cur }, () => IK.chainOf(lower, time));
    const chain = lower && chainAt(App.getLayer(lowerId) ? t : lower.start);
    // `chain.c` is the limb's hand, and `chain.k` are the limb's settings for inverse kinematics.
    if (chain && !chain.c) lower.ik = { ...chain.k, tip: [tip[0], tip[1]] };
  }
}

/**
 * The layers of a limb store each other's ids. If a layer was cut into clips, the stored id may belong to a clip that
 * is shown at another time. Replaces such ids by those of the clips that are shown together with the forearm or lower
 * leg (`lower`).
 */
function updateChainReferences(): void {
  for (const lower of App.project.layers) {
    const chain = lower.ik && IK.chainOf(lower, lower.start);
    if (!chain) continue;
    const { a: upper, c: end, target, k: settings } = chain;
    const storedLower = find(upper.ikLower);
    // `ikLower` must refer to a clip of the forearm or lower leg that has settings for inverse kinematics (`ik`). In
    // older projects, a cut may have left some of its clips without these settings.
    if (!storedLower?.ik || Renderer.parentOf(storedLower, storedLower.start) !== upper)
      upper.ikLower = lower.id;
    const shownIds = { upper: upper.id, end: end?.id ?? settings.end, target: target?.id ?? settings.target };
    if (Object.entries(shownIds).some(([part, id]) => settings[part as keyof typeof shownIds] !== id))
      lower.ik = { ...settings, ...shownIds };
  }
}

/**
 * Called after each edit, which may have cut or deleted layers of a limb. Corrects the stored ids of these layers, and
 * keeps the limb's end in place. `before` contains the wrists before the edit (`wristsNow`).
 */
export function repairChains(before: readonly Wrist[]): void {
  updateChainReferences();
  keepWrists(before);
}

/**
 * Adds the rotation that inverse kinematics has calculated to a part of a limb: `da` to the upper part, such as the
 * upper arm, and `db` to the lower part. The keyframes of the layer don't change.
 */
export function bend(layer: Layer, t: number, state: { rot: number }): void {
  if (layer.ik) {
    state.rot += IK.solve(layer, t)?.db ?? 0;
  } else if (layer.ikLower) {
    const [shown, named] = shownClipAndLayer(layer.ikLower, t);
    // `ikLower` is the id of the limb's lower part. If this part was cut into clips, `named` is the clip with this id,
    // and `shown` the one that is shown at the time `t`. Only the settings of `shown` count then.
    const lowers = shown && named && isPiece(shown, named) ? [shown] : [shown, named];
    // In a limb, `a` is the upper part, and `da` the angle by which inverse kinematics rotates it.
    const lower = lowers.find((one) => one && IK.chainOf(one, t)?.a === layer);
    if (lower) state.rot += IK.solve(lower, t)?.da ?? 0;
  }
}

/**
 * Whether the layer is part of a limb whose inverse kinematics is switched on. The lower part of the limb, such as
 * the forearm, stores this setting.
 */
export function usesInverseKinematics(layer: Layer): boolean {
  const lower = layer.ik ? layer : find(layer.ikLower);
  return Boolean(lower?.ik?.target && lower.ik.on !== false);
}
