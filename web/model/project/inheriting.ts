import { App } from "../../core/app";
import { IDENTITY, invMat, mulMat } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { util } from "../../core/util";
import { newId } from "../refs";
import { type Inheritance, reframed } from "./api";
import { dropInherited, type InheritedMove, inheritedProp, inheritedProps, VALUES } from "./inherited";

/**
 * Collects the movements of all parents of a layer, the outermost parent first. Each parent with keyframes gets an
 * entry in `moves` (position, scale and rotation), and copies of its keyframes in `keys`. Parents without keyframes
 * only add a constant transform to the next entry, or to `end` if no entry follows.
 */
class MovementChain {
  readonly moves: InheritedMove[] = [];
  readonly keys: Inheritance[] = [];

  constructor(public end: Matrix) {}

  /**
   * Adds a transform that doesn't change over time, such as that of a parent without keyframes, after all movements
   * that were added so far.
   */
  addConstant(transform: Matrix): void {
    this.end = mulMat(this.end, transform);
  }

  /**
   * Adds a copy of a parent's movement. Its keyframes are copied from the layer `from`. `nameOf` returns the name of
   * the property in that layer for "pos", "scale", "rotation" and "anchor".
   */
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

  addParent(parent: Layer, t: number): void {
    const { inherited } = parent;
    for (const move of inherited?.moves ?? []) {
      this.addConstant(move.before);
      this.#add(parent, move, (value) => inheritedProp(move.id, value));
    }
    if (inherited) this.addConstant(inherited.after);
    const isMoved = VALUES.some((value) => parent.keys[value]?.length);
    if (isMoved) this.#add(parent, parent, (value) => value);
    else this.addConstant(App.Renderer.localMatrix(parent, t));
    this.addConstant(App.Renderer.forChildren(parent, [...IDENTITY]));
  }
}

/**
 * Returns the transform of the layer's present parent or bone. Movements of former parents, which the layer may have
 * kept (`inherited`), are left out.
 */
function presentParentMatrix(layer: Layer, t: number): Matrix {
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

function takeKeys(layer: Layer, all: readonly Inheritance[]): void {
  for (const { own, keys } of all) layer.keys[own] = keys.map((key) => ({ ...key, id: newId("k") }));
  if (all.length) reframed.each((one) => one.gotKeys?.(layer, all));
}

/**
 * Remembers the movements of the layer's parents. The returned function stores them in the layer, so that it keeps
 * moving without the parents. Call the function after the layer was detached and moved to where it was visible at
 * time `t`.
 */
export function inheritMoves(layer: Layer, t: number): () => void {
  const parents = parentsAbove(layer, t);
  const before = presentParentMatrix(layer, t);
  const movements = new MovementChain(parents[0] ? presentParentMatrix(parents[0], t) : before);
  for (const parent of parents) movements.addParent(parent, t);
  return () => {
    const { moves, keys, end } = movements;
    const [first] = moves;
    if (!first) return;
    const now = presentParentMatrix(layer, t);
    first.before = mulMat(invMat(now), first.before);
    const after = mulMat(end, mulMat(invMat(before), now));
    const own = layer.inherited;
    if (own?.moves[0]) own.moves[0].before = mulMat(after, own.moves[0].before);
    layer.inherited = own ? { ...own, moves: [...moves, ...own.moves] } : { moves, after };
    takeKeys(layer, keys);
  };
}

/**
 * A layer may keep the movements of parents that it has lost (`inherited`). Copies these movements from one layer to
 * another.
 */
export function copyInherited(from: Readonly<Layer>, to: Layer): void {
  dropInherited(to);
  if (!from.inherited) return;
  to.inherited = util.clone(from.inherited);
  const props = inheritedProps(from).filter((prop) => from.keys[prop]?.length);
  const all = props.map((prop) => ({ from, prop, own: prop, keys: util.clone(from.keys[prop]!) }));
  takeKeys(to, all);
}
