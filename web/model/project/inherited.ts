import { App } from "../../core/app";
import { IDENTITY, invMat, mulMat, type Pair } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { util } from "../../core/util";
import { Anim, accessors } from "../anim/api";
import { mend } from "../mend";
import { documentUpgrades } from "./api";
import { isFlat } from "./standing";

export const VALUES = ["anchor", "pos", "scale", "rotation"] as const;
type Value = (typeof VALUES)[number];

/**
 * A copy of a former parent's movement, which the layer keeps although it has left the parent. Position, scale,
 * rotation and anchor point can have keyframes.
 */
export interface InheritedMove extends Pick<Layer, Value> {
  id: string;
  /** Name of the former parent from which the movement was copied. The user sees this name beside the keyframes. */
  name: string;
  flipH?: boolean;
  flipV?: boolean;
  /** Constant transform of this former parent's own parents, as far as they had no keyframes. */
  before: Matrix;
}

declare module "../../core/records" {
  interface Layer {
    /**
     * If a layer loses its parents but keeps their movement, the positions, scales and rotations of the parents are
     * copied here, the outermost parent first. Their keyframes are copied to the layer's `keys`. `after` is a
     * constant transform that is applied after these movements.
     */
    inherited?: { moves: InheritedMove[]; after: Matrix };
  }
}

const DEFAULT_MOVE: Partial<InheritedMove> = {
  id: "",
  name: "",
  anchor: [0, 0],
  pos: [0, 0],
  scale: [100, 100],
  rotation: 0,
};

const PREFIX = "inherited:";

/**
 * A layer may keep the movement of a parent that it has lost. Returns the name under which the layer stores the
 * keyframes of this movement. `id` identifies the movement; `value` is, for example, "pos" for the position.
 */
export const inheritedProp = (id: string, value: Value): string => `${PREFIX}${id}:${value}`;

function parsedProp(layer: Layer, prop: string): { move?: InheritedMove; value: Value } {
  const [id, value] = prop.slice(PREFIX.length).split(":");
  return { move: layer.inherited?.moves.find((one) => one.id === id), value: value as Value };
}

function labelOf(layer: Layer, prop: string): string {
  const { move, value } = parsedProp(layer, prop);
  return `Theo “${move?.name ?? "?"}” › ${Anim.PROPS[value]?.label ?? value}`;
}

/** Returns the names of all properties in which the layer keeps the movements of its former parents. */
export const inheritedProps = ({ inherited }: Layer): string[] =>
  (inherited?.moves ?? []).flatMap(({ id }) => VALUES.map((value) => inheritedProp(id, value)));

accessors.add({
  id: "inherited",
  match: (prop) => prop.startsWith(PREFIX),
  get(layer, prop) {
    const { move, value } = parsedProp(layer, prop);
    return move?.[value] ?? (value === "rotation" ? 0 : [0, 0]);
  },
  set(layer, prop, next) {
    const { move, value } = parsedProp(layer, prop);
    if (move) Object.assign(move, { [value]: Anim._copy(next) });
  },
  label: labelOf,
  keysOnly: true,
  list: (layer) =>
    inheritedProps(layer)
      .filter((prop) => Anim.hasKeys(layer, prop))
      .map((prop) => ({ prop, label: labelOf(layer, prop) })),
});

const isMatrix = (value: unknown): boolean =>
  Array.isArray(value) && value.length === IDENTITY.length && value.every(Number.isFinite);

/**
 * `inherited` contains movements that a layer keeps from former parents. If these data are damaged in an opened file,
 * deletes them. Otherwise the layer could appear in a wrong place.
 */
documentUpgrades.add({
  id: "inherited",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers)) {
      if (layer.inherited === undefined) continue;
      const { moves, after } = util.isRecord(layer.inherited) ? layer.inherited : {};
      const isWhole =
        Array.isArray(moves) && moves.every((one) => util.isRecord(one) && isMatrix(one.before));
      if (!isWhole || !isMatrix(after)) delete layer.inherited;
      else for (const move of moves) mend(move, DEFAULT_MOVE);
    }
  },
});

/**
 * Returns the value of a property that consists of two numbers. Damaged keyframes may contain something else, which
 * is replaced by [0, 0].
 */
function pairAt(layer: Layer, prop: string, t: number): Pair {
  const value = Anim.valueRaw(layer, prop, t);
  return Array.isArray(value) ? [value[0]!, value[1]!] : [0, 0];
}

function matrixOf(layer: Layer, move: InheritedMove, t: number): Matrix {
  const pair = (value: Value) => pairAt(layer, inheritedProp(move.id, value), t);
  const rot = Number(Anim.valueRaw(layer, inheritedProp(move.id, "rotation"), t)) || 0;
  const state = { anchor: pair("anchor"), pos: pair("pos"), scale: pair("scale"), rot, opacity: 1, fade: 1 };
  return mulMat(move.before, App.Renderer.localMatrix(move as unknown as Layer, t, state));
}

/**
 * A layer that was detached from its parents can keep their movement (`inherited`). Returns the transform of this
 * movement at time `t`; null if the layer keeps no such movement.
 */
export function inheritedAt(layer: Layer, t: number): Matrix | null {
  const { inherited } = layer;
  if (!inherited) return null;
  const moved = inherited.moves.reduce<Matrix>(
    (matrix, move) => mulMat(matrix, matrixOf(layer, move, t)),
    [...IDENTITY],
  );
  return mulMat(moved, inherited.after);
}

/**
 * Call this after the layer has got another parent. Converts the movements of former parents that the layer has kept
 * (`inherited`). `frame`: transform from the old parent's coordinates to those of the new parent.
 */
export function reframeInherited(layer: Layer, frame: Matrix, t: number): void {
  const { inherited } = layer;
  const [first] = inherited?.moves ?? [];
  const now = inheritedAt(layer, t);
  if (!inherited || !first || !now || isFlat(now) || isFlat(frame)) return;
  first.before = mulMat(mulMat(mulMat(now, frame), invMat(now)), first.before);
  inherited.after = mulMat(inherited.after, invMat(frame));
}

/** Removes all movements that the layer has kept from former parents. The layer is then shown at another place. */
export function dropInherited(layer: Layer): void {
  for (const prop of inheritedProps(layer)) delete layer.keys[prop];
  delete layer.inherited;
}
