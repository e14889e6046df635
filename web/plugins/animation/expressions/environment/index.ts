import { App, layerIn } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Project } from "../../../../model/project/api";
import { callText } from "../naming-calls";
import { countSteps } from "../script/budget";
import { numberOf, textOf, wholeOf } from "../script/convert";
import { fail } from "../script/failure";
import type { World } from "../script/scope";
import { type Run, ScriptFunction, type Value } from "../script/things";
import { key, keysOf, loop, nearestKey } from "./keys";
import { compObject, findLayer, layerObject, readOnlyObject } from "./layers";
import { amplitudeByNameOrNumber, compByName } from "./names";
import * as numbers from "./numbers";
import { type EvaluatedProperty, rawAt } from "./place";

type Names = Record<string, (property: EvaluatedProperty) => Value>;

const called =
  (run: (property: EvaluatedProperty, args: Value[]) => Value): Names[string] =>
  (property) =>
    new ScriptFunction("", (args) => run(property, args));

/**
 * Makes a function available to the expressions of all properties. All expressions share one function object, so the
 * function's result must not depend on the property to which an expression belongs.
 */
const sameForAllProperties = (run: Run): Names[string] => {
  const func = new ScriptFunction("", run);
  return () => func;
};

function wiggle(property: EvaluatedProperty, args: Value[]): Value {
  const [freq, amp, octaves, falloff, t] = args;
  const wave = [
    numberOf(freq) || 1,
    numberOf(amp) || 0,
    Math.max(1, wholeOf(octaves)),
    falloff === undefined ? 0.5 : numberOf(falloff),
  ] as const;
  const time = t === undefined ? property.time : numberOf(t);
  const moved = (value: number, dimension: number) => value + property.random.drift(dimension, time, wave);
  return Array.isArray(property.keyed) ? property.keyed.map(moved) : moved(property.keyed, 0);
}

/**
 * Returns an amplitude layer, which stores the loudness of a sound as an animated value. `sought`: its name, its number
 * or the layer itself. If undefined, returns the first amplitude layer.
 */
function amplitudeLayer({ scope }: EvaluatedProperty, sought: Value): Layer {
  if (sought !== undefined && typeof sought !== "string") return findLayer(scope.layers, sought);
  return amplitudeByNameOrNumber(scope.layers, sought) ?? fail("Không có lớp biên độ trong bố cục");
}

function amplitude(property: EvaluatedProperty, [sought]: Value[]): Value {
  countSteps(20);
  const { scope, expression, time, layer } = property;
  const isNameOrNumber = sought === undefined || typeof sought === "string" || typeof sought === "number";
  const id = isNameOrNumber ? expression?.layers?.[callText("amplitude", sought)] : undefined;
  const found =
    id === undefined ? amplitudeLayer(property, sought) : (layerIn(scope.layers, id) ?? App.findLayer(id));
  // When the user cuts a clip, the program keeps hidden copies of layers (`dormant`), to restore the removed part
  // later. Expressions can't use these copies.
  if (!found || found.rt.dormant) return fail("Không có lớp biên độ trong bố cục");
  return App.Amplitude?.valueAt(found.id, time, layer) ?? 0;
}

function comp({ scope, t, expression }: EvaluatedProperty, [sought]: Value[]): Value {
  const name = textOf(sought);
  const found =
    Project.getCompData(expression?.comps?.[callText("comp", name)]) ??
    compByName(name) ??
    fail(`Không tìm thấy bố cục "${name}"`);
  const time = App.Amplitude?.mapTime(scope.comp.id, found.comp.id, t) ?? t;
  return compObject({ scope: found, t: time, expression, inComp: name });
}

function posterizeTime(property: EvaluatedProperty, [fps]: Value[]): Value {
  const rate = numberOf(fps);
  if (rate > 0) property.time = Math.floor(property.t * rate + 1e-6) / rate;
  return property.time;
}

const rateOf = ({ scope }: EvaluatedProperty, fps: Value): number => (fps && numberOf(fps)) || scope.comp.fps;
const timeOr = ({ time }: EvaluatedProperty, t: Value): number => (t === undefined ? time : numberOf(t));

/**
 * Members of the object `thisProperty` in scripts, which stands for the property whose value the expression
 * calculates. Scripts can also use these names directly, for example `wiggle(2, 10)`.
 */
const PROPERTY: Names = {
  value: ({ value }) => value,
  valueAtTime: called((property, [t]) => rawAt(property, numberOf(t))),
  numKeys: (property) => keysOf(property).length,
  key: called((property, [n]) => key(property, n)),
  nearestKey: called((property, [t]) => nearestKey(property, t)),
  loopOut: called((property, args) => loop(property, args, false)),
  loopIn: called((property, args) => loop(property, args, true)),
  wiggle: called(wiggle),
};

const NAMES: Names = {
  ...PROPERTY,
  thisProperty: (property) => readOnlyObject(PROPERTY, property),
  time: ({ time }) => time,
  index: ({ scope, layer }) => scope.layers.indexOf(layer) + 1,
  inPoint: ({ layer }) => layer.start,
  outPoint: ({ layer }) => layer.start + layer.dur,
  startTime: ({ layer }) => layer.start,
  thisLayer: ({ layer, t, scope }) => layerObject(layer, t, scope),
  thisComp: ({ scope, t, expression }) => compObject({ scope, t, expression }),
  comp: called(comp),
  amplitude: called(amplitude),

  random: called(({ random }, [a, b]) => random.between(a, b)),
  gaussRandom: called(({ random }, args) => random.gauss(args)),
  seedRandom: called(({ random }, args) => void random.reseed(args)),
  noise: called(({ random }, [x]) => random.noise(numberOf(x))),

  posterizeTime: called(posterizeTime),
  timeToFrames: called((property, [t, fps]) => Math.round(timeOr(property, t) * rateOf(property, fps))),
  framesToTime: called((property, [frames, fps]) => numberOf(frames) / rateOf(property, fps)),

  ...Object.fromEntries(
    Object.entries(numbers.SHAPES).map(([name, shape]) => [
      name,
      sameForAllProperties((args) => numbers.interpolate(shape, args)),
    ]),
  ),
  clamp: sameForAllProperties(([x, low, high]) => numbers.clamp(x, low, high)),
  add: sameForAllProperties(([a, b]) => numbers.add(a, b)),
  sub: sameForAllProperties(([a, b]) => numbers.sub(a, b)),
  mul: sameForAllProperties(([a, b]) => numbers.mul(a, b)),
  div: sameForAllProperties(([a, b]) => numbers.div(a, b)),
  dot: sameForAllProperties(([a, b]) => numbers.dot(a, b)),
  length: sameForAllProperties(([a, b]) => numbers.length(b === undefined ? a : numbers.sub(a, b))),
  normalize: sameForAllProperties(([a]) => numbers.normalize(a)),
  degreesToRadians: sameForAllProperties(([degrees]) => (numberOf(degrees) * Math.PI) / 180),
  radiansToDegrees: sameForAllProperties(([radians]) => (numberOf(radians) * 180) / Math.PI),
  PI: () => Math.PI,
};

/** Returns everything that an expression can access besides its own variables and the language's built-in names. */
export const environmentOf = (property: EvaluatedProperty): World => ({
  read: (name) => (Object.hasOwn(NAMES, name) ? NAMES[name]!(property) : undefined),
  random: property.random.draw,
});
