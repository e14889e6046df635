import { App, layerIn } from "../../../../core/app";
import type { Layer, PropValue } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim, type LayerExpression } from "../../../../model/anim/api";
import { pieceAt } from "../../../../model/pieces";
import { Project } from "../../../../model/project/api";
import { callText } from "../naming-calls";
import { isRunning } from "../running";
import { countSteps } from "../script/budget";
import { numberOf, textOf } from "../script/convert";
import { fail } from "../script/failure";
import { get } from "../script/members";
import { isObject, ReadOnlyObject, ScriptFunction, type Value, withMembers } from "../script/things";
import { layerByNameOrNumber } from "./names";
import { type CompositionScope, inComposition } from "./place";

/** Number of script steps charged for reading a layer, which takes longer than a normal step. */
const READ_STEPS = 20;

/** Layers by the script objects that represent them. */
const layerOfObject = new WeakMap<object, Layer>();

type Members<T> = Record<string, (of: T) => Value>;

/**
 * Creates an object for scripts. When a script reads a member, the function in `members` with this name computes it
 * from `source`. If `numericValue` is given, scripts can also calculate with the object like with a number.
 */
export function readOnlyObject<T>(members: Members<T>, source: T, numericValue?: number): ReadOnlyObject {
  return new ReadOnlyObject(
    (name) => (Object.hasOwn(members, name) ? members[name]!(source) : undefined),
    numericValue,
  );
}

interface LayerAt {
  layer: Layer;
  t: number;
  scope: CompositionScope;
}

interface PropAt extends LayerAt {
  prop: string;
}

/**
 * Returns the final value of a property for a script. If an expression reads its own property, it gets the value
 * without the expression.
 */
function finalAt({ layer, prop, scope }: PropAt, t: number): PropValue | undefined {
  countSteps(READ_STEPS);
  const read = isRunning(layer.id, prop) ? Anim.valueRaw : Anim.value;
  return inComposition(scope, () => read(layer, prop, t));
}

const plainAt = (of: PropAt, t: number): Value => {
  const value = finalAt(of, t);
  return Array.isArray(value) ? value.slice() : value;
};

const PROPERTY: Members<PropAt> = {
  value: (of) => plainAt(of, of.t),
  valueAtTime: (of) => new ScriptFunction("valueAtTime", ([t]) => plainAt(of, numberOf(t))),
  numKeys: ({ layer, prop }) => Anim.sorted(layer, prop).length,
};

function property(at: LayerAt, prop: string): Value {
  const of = { ...at, prop };
  const value = finalAt(of, at.t);
  return Array.isArray(value)
    ? withMembers(value.slice(), readOnlyObject(PROPERTY, of))
    : readOnlyObject(PROPERTY, of, value);
}

const TRANSFORM: Members<LayerAt> = {
  anchorPoint: (at) => property(at, "anchor"),
  position: (at) => property(at, "pos"),
  scale: (at) => property(at, "scale"),
  rotation: (at) => property(at, "rotation"),
  opacity: (at) => property(at, "opacity"),
};

function levelAt({ layer }: LayerAt, t: number): number {
  countSteps(READ_STEPS);
  return App.Amplitude?.valueAt(layer.id, t) ?? 0;
}

/**
 * Scripts can't read the parameters of effects. The only exception is an amplitude layer, which contains the loudness
 * of a sound: each of its parameters returns the loudness in percent.
 */
function effect(at: LayerAt): Value {
  const level = (t: number) => levelAt(at, t) * 100;
  const members: Members<null> = {
    value: () => level(at.t),
    valueAtTime: () => new ScriptFunction("valueAtTime", ([t]) => level(numberOf(t))),
  };
  return new ScriptFunction(
    "effect",
    () => new ScriptFunction("effect", () => readOnlyObject(members, null, level(at.t))),
  );
}

/**
 * Creates the script function `toWorld` or `fromWorld`, which converts between points of a layer and of the
 * composition. Points of a layer are measured from the top left corner of its frame.
 */
function mapping({ layer, t, scope }: LayerAt, outwards: boolean): Value {
  return new ScriptFunction(outwards ? "toWorld" : "fromWorld", ([point, time]) => {
    countSteps(READ_STEPS);
    const [x, y] = [0, 1].map((i) => numberOf(get(point, i)));
    const at = time === undefined ? t : numberOf(time);
    return inComposition(scope, () => {
      const [left, top] = Renderer.layerOff(layer);
      const convert = outwards ? Renderer.toComp : Renderer.toLocal;
      const found = outwards ? convert(layer, at, x! - left, y! - top) : convert(layer, at, x!, y!);
      return outwards ? [found.x, found.y] : [found.x + left, found.y + top];
    });
  });
}

const sizeOf = ({ layer, scope }: LayerAt) => inComposition(scope, () => Renderer.layerSize(layer));
const parentOf = ({ layer, scope }: LayerAt) => inComposition(scope, () => Renderer.parentOf(layer));

const LAYER: Members<LayerAt> = {
  ...TRANSFORM,
  transform: (at) => readOnlyObject(TRANSFORM, at),
  name: ({ layer }) => layer.name,
  index: ({ layer, scope }) => scope.layers.indexOf(layer) + 1,
  inPoint: ({ layer }) => layer.start,
  outPoint: ({ layer }) => layer.start + layer.dur,
  startTime: ({ layer }) => layer.start,
  enabled: ({ layer }) => Boolean(layer.visible),
  muted: ({ layer }) => Boolean(layer.muted),
  width: (at) => sizeOf(at).w,
  height: (at) => sizeOf(at).h,
  active: ({ layer, t }) => Renderer.isActive(layer, t),
  hasParent: (at) => Boolean(parentOf(at)),
  parent(at) {
    const layer = parentOf(at);
    return layer ? layerObject(layer, at.t, at.scope) : null;
  },
  toWorld: (at) => mapping(at, true),
  toComp: (at) => mapping(at, true),
  fromWorld: (at) => mapping(at, false),
  fromComp: (at) => mapping(at, false),
  effect,
  amplitude: (at) => levelAt(at, at.t),
  amplitudeAt: (at) => new ScriptFunction("amplitudeAt", ([t]) => levelAt(at, numberOf(t))),
};

export function layerObject(layer: Layer, t: number, scope: CompositionScope): ReadOnlyObject {
  const object = readOnlyObject(LAYER, { layer, t, scope });
  layerOfObject.set(object, layer);
  return object;
}

/**
 * Finds the layer that a script means. `sought` is the layer's name, its number, the object that represents the layer,
 * or another object with the members `index` and `name`.
 */
export function findLayer(layers: readonly Layer[], sought: Value): Layer {
  const known = isObject(sought) && layerOfObject.get(sought);
  if (known) return known;
  const index = isObject(sought) && get(sought, "name") ? get(sought, "index") : undefined;
  const indexOrName = index ? numberOf(index) : sought;
  const nameOrNumber = typeof indexOrName === "number" ? indexOrName : textOf(indexOrName);
  return (
    layerByNameOrNumber(layers, nameOrNumber) ??
    noLayer(typeof nameOrNumber === "number" ? sought : nameOrNumber)
  );
}

const noLayer = (nameOrNumber: Value): never =>
  fail(
    typeof nameOrNumber === "string"
      ? `Không tìm thấy lớp "${nameOrNumber}"`
      : `Không có lớp số ${textOf(nameOrNumber)}`,
  );

/**
 * A composition that a script uses. `inComp` is the name by which the script has found it; undefined for the
 * composition of the script's own layer.
 */
interface CompAt {
  scope: CompositionScope;
  t: number;
  expression: LayerExpression | undefined;
  inComp?: string;
}

/**
 * Finds a layer that an expression names, by the layer's id. The layer may have moved to another composition since the
 * user wrote the expression.
 */
function layerById(id: string, { scope, t }: CompAt): LayerAt | null {
  const own = layerIn(scope.layers, id);
  if (own) return { layer: pieceAt(own, t, scope.layers), t, scope };
  const other = Project.getCompData(Project.compIdOf(id));
  const layer = other && !other.comp.hidden && layerIn(other.layers, id);
  if (!layer) return null;
  const time = App.Amplitude?.mapTime(scope.comp.id, other.comp.id, t) ?? t;
  return { layer: pieceAt(layer, time, other.layers), t: time, scope: other };
}

/**
 * Returns the layer that an expression names. `sought`: the layer's name or number in the expression. If the expression
 * stores the id of the layer that the user meant, this layer is returned, or else the one that has this name or number
 * now.
 */
function soughtLayer(at: CompAt, sought: Value): LayerAt {
  const isNameOrNumber = typeof sought === "string" || typeof sought === "number";
  const id = isNameOrNumber ? at.expression?.layers?.[callText("layer", sought, at.inComp)] : undefined;
  if (id !== undefined) return layerById(id, at) ?? noLayer(sought);
  const { scope, t } = at;
  const found = findLayer(scope.layers, sought);
  // All pieces of a cut clip have the same name, so a name stands for the piece that is shown now. But each piece has
  // its own number.
  return { layer: typeof sought === "string" ? pieceAt(found, t, scope.layers) : found, t, scope };
}

const COMP: Members<CompAt> = {
  name: ({ scope }) => scope.comp.name,
  width: ({ scope }) => scope.comp.width,
  height: ({ scope }) => scope.comp.height,
  duration: ({ scope }) => scope.comp.duration,
  frameDuration: ({ scope }) => 1 / scope.comp.fps,
  fps: ({ scope }) => scope.comp.fps,
  numLayers: ({ scope }) => scope.layers.length,
  time: ({ t }) => t,
  layer: (at) =>
    new ScriptFunction("layer", ([sought]) => {
      countSteps(1 + (at.scope.layers.length >> 4));
      const { layer, t, scope } = soughtLayer(at, sought);
      return layerObject(layer, t, scope);
    }),
};

export const compObject = (at: CompAt): ReadOnlyObject => readOnlyObject(COMP, at);
