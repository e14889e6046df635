import { App } from "../../core/app";
import { IDENTITY, invMat, mulMat } from "../../core/geometry";
import type { Keyframe, Layer, Matrix } from "../../core/records";
import { util } from "../../core/util";
import { newId } from "../refs";
import { type InheritedMove, inheritedProp, VALUES } from "./inherited";

/** Keyframes that a layer takes over: those of a property of another layer. */
export interface Inheritance {
  from: Layer;
  prop: string;
  /** The layer's own property that has them now. */
  own: string;
  keys: Keyframe[];
}

/** The way from what the uppermost parent hangs on down to a layer, as a row of movements with still frames between. */
class Way {
  readonly moves: InheritedMove[] = [];
  readonly keys: Inheritance[] = [];

  constructor(public end: Matrix) {}

  go(by: Matrix): void {
    this.end = mulMat(this.end, by);
  }

  /** Adds a movement of a parent; `nameOf` tells which of the parent's properties have its keyframes. */
  #add(from: Layer, values: InheritedMove | Layer, nameOf: (value: (typeof VALUES)[number]) => string): void {
    const id = newId("im");
    const { name, anchor, pos, scale, rotation, flipH, flipV } = values;
    const place = util.clone({ anchor, pos, scale, rotation });
    this.moves.push({
      id,
      name,
      ...place,
      ...(flipH && { flipH }),
      ...(flipV && { flipV }),
      before: this.end,
    });
    this.end = [...IDENTITY];
    for (const value of VALUES) {
      const prop = nameOf(value);
      const keys = util.clone(from.keys[prop] ?? []);
      if (keys.length) this.keys.push({ from, prop, own: inheritedProp(id, value), keys });
    }
  }

  through(parent: Layer, t: number): void {
    const { inherited } = parent;
    for (const move of inherited?.moves ?? []) {
      this.go(move.before);
      this.#add(parent, move, (value) => inheritedProp(move.id, value));
    }
    if (inherited) this.go(inherited.after);
    const isMoved = VALUES.some((value) => parent.keys[value]?.length);
    if (isMoved) this.#add(parent, parent, (value) => value);
    else this.go(App.Renderer.localMatrix(parent, t));
    this.go(App.Renderer.forChildren(parent, [...IDENTITY]));
  }
}

/** What the layer hangs on, without the movements that it has inherited itself. */
function frameOf(layer: Layer, t: number): Matrix {
  const { inherited } = layer;
  delete layer.inherited;
  try {
    return App.Renderer.parentMatrix(layer, t);
  } finally {
    if (inherited) layer.inherited = inherited;
  }
}

function parentsAbove(layer: Layer, t: number): Layer[] {
  const { parentOf } = App.Renderer;
  const parents: Layer[] = [];
  for (let at = parentOf(layer, t); at && at !== layer && !parents.includes(at); at = parentOf(at, t))
    parents.unshift(at);
  return parents;
}

/**
 * Notes the movements of a layer's parents. Once the layer stands elsewhere where it was shown at `t`, the answer lets
 * it go on making them there, and tells which keyframes have come to it.
 */
export function inheritMoves(layer: Layer, t: number): () => Inheritance[] {
  const parents = parentsAbove(layer, t);
  const before = frameOf(layer, t);
  const way = new Way(parents[0] ? frameOf(parents[0], t) : before);
  for (const parent of parents) way.through(parent, t);
  return () => {
    const { moves, keys, end } = way;
    const [first] = moves;
    if (!first) return [];
    const now = frameOf(layer, t);
    first.before = mulMat(invMat(now), first.before);
    const after = mulMat(end, mulMat(invMat(before), now));
    const own = layer.inherited;
    if (own?.moves[0]) own.moves[0].before = mulMat(after, own.moves[0].before);
    layer.inherited = own ? { ...own, moves: [...moves, ...own.moves] } : { moves, after };
    for (const { own: prop, keys: list } of keys)
      layer.keys[prop] = list.map((key) => ({ ...key, id: newId("k") }));
    return keys;
  };
}
