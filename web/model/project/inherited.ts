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

/** What a former parent does with a layer: the parent's own values, of which some have keyframes. */
export interface InheritedMove extends Pick<Layer, Value> {
  id: string;
  /** What the parent was called. */
  name: string;
  flipH?: boolean;
  flipV?: boolean;
  /** Leads to the parent from the one above, the first time from what the layer hangs on now. */
  before: Matrix;
}

declare module "../../core/records" {
  interface Layer {
    /**
     * Movements of parents that the layer has left and goes on making, the uppermost first. Their keyframes stand beside
     * the layer's own. `after` leads from the last of them to the place from which the layer's own values count.
     */
    inherited?: { moves: InheritedMove[]; after: Matrix };
  }
}

const WHOLE: Partial<InheritedMove> = {
  id: "",
  name: "",
  anchor: [0, 0],
  pos: [0, 0],
  scale: [100, 100],
  rotation: 0,
};

const PREFIX = "inherited:";

/** The property in whose keyframes a value of an inherited movement is kept. */
export const inheritedProp = (id: string, value: Value): string => `${PREFIX}${id}:${value}`;

function found(layer: Layer, prop: string): { move?: InheritedMove; value: Value } {
  const [id, value] = prop.slice(PREFIX.length).split(":");
  return { move: layer.inherited?.moves.find((one) => one.id === id), value: value as Value };
}

function labelOf(layer: Layer, prop: string): string {
  const { move, value } = found(layer, prop);
  return `Theo “${move?.name ?? "?"}” › ${Anim.PROPS[value]?.label ?? value}`;
}

/** All properties of what the layer has inherited. */
export const inheritedProps = ({ inherited }: Layer): string[] =>
  (inherited?.moves ?? []).flatMap(({ id }) => VALUES.map((value) => inheritedProp(id, value)));

accessors.add({
  id: "inherited",
  match: (prop) => prop.startsWith(PREFIX),
  get(layer, prop) {
    const { move, value } = found(layer, prop);
    return move?.[value] ?? (value === "rotation" ? 0 : [0, 0]);
  },
  set(layer, prop, next) {
    const { move, value } = found(layer, prop);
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

/** Without the right frames between its movements a layer would stand anywhere: then it makes none. */
documentUpgrades.add({
  id: "inherited",
  run(comps) {
    for (const layer of comps.flatMap(({ layers }) => layers)) {
      if (layer.inherited === undefined) continue;
      const { moves, after } = util.isRecord(layer.inherited) ? layer.inherited : {};
      const isWhole =
        Array.isArray(moves) && moves.every((one) => util.isRecord(one) && isMatrix(one.before));
      if (!isWhole || !isMatrix(after)) delete layer.inherited;
      else for (const move of moves) mend(move, WHOLE);
    }
  },
});

/** Damaged keyframes may hold anything. */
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

/** Where the movements that the layer has inherited take it; null when there are none. */
export function inheritedAt(layer: Layer, t: number): Matrix | null {
  const { inherited } = layer;
  if (!inherited) return null;
  const moved = inherited.moves.reduce<Matrix>(
    (matrix, move) => mulMat(matrix, matrixOf(layer, move, t)),
    [...IDENTITY],
  );
  return mulMat(moved, inherited.after);
}

/** The layer's values count from elsewhere now: `frame` leads there. What it has inherited goes on from there as well. */
export function reframeInherited(layer: Layer, frame: Matrix, t: number): void {
  const { inherited } = layer;
  const [first] = inherited?.moves ?? [];
  const now = inheritedAt(layer, t);
  if (!inherited || !first || !now || isFlat(now) || isFlat(frame)) return;
  first.before = mulMat(mulMat(mulMat(now, frame), invMat(now)), first.before);
  inherited.after = mulMat(inherited.after, invMat(frame));
}

/** The layer makes its own movements only, and is shown elsewhere by that. */
export function dropInherited(layer: Layer): void {
  for (const prop of inheritedProps(layer)) delete layer.keys[prop];
  delete layer.inherited;
}
