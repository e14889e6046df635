import { App } from "../../core/app";
import { at, invMat, mulMat } from "../../core/geometry";
import type { Layer, Matrix, PropValue } from "../../core/records";
import { Anim } from "../anim/api";
import { withoutAutoKey } from "../anim/auto-key";
import { frameSources, Project, type ProjectApi } from "./api";

const MAX_CHAIN = 100;
/** Smaller differences are the rounding of the matrices. */
const SAME = 1e-6;
const FLAT = 1e-9;

export interface Placement {
  pos: PropValue;
  scale: PropValue;
  rotation: PropValue;
}

const pair = (layer: Layer, prop: "anchor" | "scale", t: number) =>
  Anim.valueRaw(layer, prop, t) as [number, number];

/** The position, scale and rotation that give the layer this local matrix; null when it is flat. */
export function placement(layer: Layer, t: number, local: Matrix): Placement | null {
  const [a, b, c, d] = local;
  const fx = layer.flipH ? -1 : 1;
  const fy = layer.flipV ? -1 : 1;
  const sign = pair(layer, "scale", t)[0] < 0 ? -1 : 1;
  const sx = sign * Math.hypot(a, b);
  if (!(Math.abs(sx) >= FLAT)) return null;
  const sy = ((a * d - b * c) * fx * fy) / sx;
  const angle = (Math.atan2(sign * b * fx, sign * a * fx) * 180) / Math.PI;
  const turned = Anim.valueRaw(layer, "rotation", t) as number;
  return {
    pos: at(local, pair(layer, "anchor", t)),
    scale: [sx * 100, sy * 100],
    // A layer that has turned several times keeps its turns.
    rotation: angle + 360 * Math.round((turned - angle) / 360),
  };
}

function differs(a: PropValue | undefined, b: PropValue): boolean {
  const before = [a].flat();
  return [b].flat().some((value, i) => !(Math.abs(value - (before[i] ?? Number.NaN)) <= SAME));
}

/**
 * Seen from the parent, or from what a layer without one hangs on; null when that is squeezed to nothing, as no place
 * in it then keeps the layer.
 */
function seenFrom(layer: Layer, parent: Layer | null, t: number, world: Matrix): Matrix | null {
  const { childMatrix } = App.Renderer;
  const frame = parent ? childMatrix(parent, t) : frameSources.first((source) => source.matrix(layer, t));
  if (!frame) return world;
  const flat = Math.abs(frame[0] * frame[3] - frame[1] * frame[2]) < FLAT;
  return flat ? null : mulMat(invMat(frame), world);
}

/** Values that stay are not written, so that nothing is keyed where nothing moved. */
function place(layer: Layer, t: number, local: Matrix): void {
  const target = placement(layer, t, local);
  for (const [prop, value] of Object.entries(target ?? {})) {
    if (differs(Anim.valueRaw(layer, prop, t), value)) Anim.setValue(layer, prop, value, t);
  }
}

/** Puts a layer whose own values were chosen for the composition at that place under what it hangs on. */
export function settleInParent(layer: Layer, t: number): void {
  const { carriersOf, parentOf, localMatrix } = App.Renderer;
  if (!carriersOf(layer, t).length) return;
  const local = seenFrom(layer, parentOf(layer, t), t, localMatrix(layer, t));
  Object.assign(layer, local && placement(layer, t, local));
}

/**
 * For layers that hang on something else than a layer, such as a bone, before its owner goes: their own values count
 * from the bone and mean nothing without it. Answers what puts them back where they are now.
 */
export function keepCarried(layers: readonly Layer[], gone: ReadonlySet<string>, t: number): () => void {
  const carried = layers
    .filter(({ parent }) => !parent)
    .filter((layer) => {
      const carrier = frameSources.first((source) => source.matrix(layer, t) && source.carrier(layer));
      return carrier && gone.has(carrier.id);
    });
  const places = carried.map((layer) => App.Renderer.worldMatrix(layer, t));
  return () =>
    withoutAutoKey(() => {
      for (const [i, layer] of carried.entries()) place(layer, t, places[i]!);
    });
}

export const parenting = {
  canParent(child: Layer, parent: Layer | null): boolean {
    if (!parent) return true;
    const { layers } = App.project;
    if (child === parent || !layers.includes(child) || !layers.includes(parent)) return false;
    let at: Layer | null = parent;
    for (let step = 0; at && step < MAX_CHAIN; step++) {
      if (at.parent === child.id) return false;
      at = at.parent ? App.getLayer(at.parent) : null;
    }
    return true;
  },

  setParent(child: Layer, parent: Layer | null, compensate?: boolean): boolean {
    if (!Project.canParent(child, parent)) return false;
    const t = App.state.time;
    const world = compensate === false ? null : App.Renderer.worldMatrix(child, t);
    const id = parent?.id ?? null;
    if ((child.parent ?? null) !== id) child.parent = id;
    const local = world && seenFrom(child, parent, t, world);
    if (local) place(child, t, local);
    return true;
  },

  childrenOf(layer: Layer): Layer[] {
    return App.project.layers.filter((one) => one.parent === layer.id);
  },
} satisfies Partial<ProjectApi>;
