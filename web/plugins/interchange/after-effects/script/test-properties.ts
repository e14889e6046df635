/**
 * Fake properties of After Effects with the restrictions of the real ones. References to a group's children become
 * invalid when a child is added or moved. Properties accept only their own number of values and ease entries. Locked
 * layers can't be changed. Unlike the real ones, the fakes compute their value at any time.
 */

/** The layer that a property belongs to. */
export interface Owner {
  /** Fails while the layer is locked. */
  touch(): void;
}

type Value = number | number[] | PathShape | TextDoc;
type Ease = { speed: number; influence: number };
/**
 * "three" and "threeSpatial" hold equally many numbers but differ in ease entries: a scale key
 * needs three, a position key one.
 */
type Kind = "one" | "two" | "three" | "twoSpatial" | "threeSpatial" | "colour" | "shape" | "text";

export class PathShape {
  vertices: number[][] = [];
  inTangents: number[][] = [];
  outTangents: number[][] = [];
  closed = true;
}

export class TextDoc {
  constructor(public text: string) {}
  fontSize = 36;
  font = "ArialMT";
  applyStroke = false;
  strokeWidth = 0;
  [other: string]: unknown;
}

/**
 * The return type `never` lets callers write `found ?? fail(...)` and keep the type of `found`.
 */
export const fail = (message: string): never => {
  throw new Error(message);
};

export const LINEAR = 6612;
export const BEZIER = 6613;
export const HOLD = 6614;

/**
 * The stretch between two keys uses `out` and `after` of the earlier key and `into` and `before`
 * of the later one.
 */
interface Key {
  t: number;
  v: Value;
  into: number;
  out: number;
  before: Ease[];
  after: Ease[];
}

const SIZE: Record<Kind, number> = {
  one: 1,
  two: 2,
  three: 3,
  twoSpatial: 2,
  threeSpatial: 3,
  colour: 4,
  shape: 1,
  text: 1,
};
/** Returns how many ease entries a keyframe has. Positions and colours have a single speed for all dimensions. */
const eases = (kind: Kind) => (kind.endsWith("Spatial") || kind === "colour" ? 1 : SIZE[kind]);

/** Returns which part of the value's change (0 to 1) is done at part `u` of the time between two keyframes. */
function progress(u: number, a: Ease, b: Ease, average: number): number {
  // The ease is a cubic curve from (0, 0) to (1, 1) with time as x and value as y. Influence sets
  // how far each handle reaches in time, and speed relative to the average sets its slope. Two
  // eases with average speed and influence 100/3 put the handles on the diagonal, so progress
  // equals `u`.
  const [ax, bx] = [a.influence / 100, 1 - b.influence / 100];
  // An average of 0 means that the value doesn't change, so the division is skipped and the result
  // has no effect.
  const ay = average ? (a.speed / average) * ax : 0;
  const by = average ? 1 - (b.speed / average) * (1 - bx) : 1;
  const at = (s: number, p: number, q: number) => 3 * (1 - s) ** 2 * s * p + 3 * (1 - s) * s * s * q + s ** 3;
  let [low, high] = [0, 1];
  // Halving finds the curve parameter whose time is `u`. It works because time never runs
  // backwards along the curve while both influences lie between 0 and 100.
  for (let i = 0; i < 50; i++) {
    const middle = (low + high) / 2;
    if (at(middle, ax, bx) < u) low = middle;
    else high = middle;
  }
  return at(low, ay, by);
}

export const list = (value: Value): number[] => (Array.isArray(value) ? value : [value as number]);

export class Property {
  /**
   * Kept sorted by time, with at most one key for an exact time. `at` depends on this order.
   */
  keys: Key[] = [];
  expression = "";
  expressionEnabled = false;
  enabled = true;
  straight = 0;
  name = "";

  constructor(
    readonly matchName: string,
    readonly kind: Kind,
    private still: Value,
    private readonly owner: Owner,
    private readonly range?: [number, number],
  ) {}

  get isSpatial() {
    return this.kind.endsWith("Spatial");
  }

  get value(): Value {
    return this.still;
  }

  /**
   * Expressions aren't evaluated. One that contains "lỗi" counts as faulty, which gives a script
   * an error to handle.
   */
  get expressionError() {
    return /lỗi/.test(this.expression) ? "Error at line 1" : "";
  }

  #accept(value: Value): Value {
    this.owner.touch();
    if (this.kind === "shape") return value instanceof PathShape ? value : fail("Value is not a shape");
    if (this.kind === "text") return value instanceof TextDoc ? value : fail("Value is not a text document");
    const numbers = list(value);
    const long = SIZE[this.kind];
    // Kinds with three numbers also take two, so a position may be [100, 50]. The two-number kinds
    // take exactly two.
    if (numbers.length !== long && !(long === 3 && numbers.length === 2))
      fail(`Value array does not have ${long} elements`);
    if (!numbers.every(Number.isFinite)) fail("Value is not a number");
    // Both limits are allowed: an opacity of 100 passes and 100.5 fails.
    if (this.range && numbers.some((v) => v < this.range![0] || v > this.range![1]))
      fail("Value out of range");
    return value;
  }

  setValue(value: Value) {
    if (this.keys.length) fail("Can not set a value without a time: the property has keys");
    this.still = this.#accept(value);
  }

  setValueAtTime(t: number, value: Value) {
    const v = this.#accept(value);
    const eased = () => Array.from({ length: eases(this.kind) }, () => ({ speed: 0, influence: 16.67 }));
    // A key at the same time is replaced and not edited, so its interpolation and eases go back to
    // the defaults. Set the value first and the ease afterwards.
    this.keys = this.keys.filter((key) => key.t !== t);
    this.keys.push({ t, v, into: LINEAR, out: LINEAR, before: eased(), after: eased() });
    this.keys.sort((a, b) => a.t - b.t);
  }

  #key(index: number): Key {
    this.owner.touch();
    // Key indexes count from 1. Index 0 looks up -1, finds nothing and fails.
    return this.keys[index - 1] ?? fail(`No key ${index}`);
  }

  /**
   * Of two equally near keys the earlier one wins: with keys at 0 and 2, time 1 gives index 1.
   * Without keys the result is 0, which isn't a valid index.
   */
  nearestKeyIndex(t: number) {
    const far = this.keys.map((key) => Math.abs(key.t - t));
    return far.indexOf(Math.min(...far)) + 1;
  }

  setInterpolationTypeAtKey(index: number, into: number, out: number) {
    Object.assign(this.#key(index), { into, out });
  }

  setTemporalEaseAtKey(index: number, before: Ease[], after: Ease[]) {
    const wanted = eases(this.kind);
    if (before.length !== wanted || after.length !== wanted)
      fail(`Ease array does not have ${wanted} elements`);
    Object.assign(this.#key(index), { before, after });
  }

  setSpatialAutoBezierAtKey(index: number) {
    if (!this.isSpatial) fail("Property is not spatial");
    this.#key(index);
  }

  setSpatialContinuousAtKey(index: number) {
    this.#key(index);
  }

  setSpatialTangentsAtKey(index: number, from: number[]) {
    if (from.length !== SIZE[this.kind]) fail("Wrong number of tangent values");
    this.#key(index);
    // Tangent values aren't stored. Only the number of accepted calls is kept, and `at` moves
    // along a straight line in any case.
    this.straight++;
  }

  at(t: number): Value {
    // The tolerance lets a time that rounding left just short of a key count as being on it.
    // Otherwise a hold key would still show the previous value there.
    const next = this.keys.findIndex((key) => key.t > t + 1e-6);
    if (!this.keys.length) return this.still;
    // `next` is 0 before the first key and -1 from the last key on, so the value stays constant
    // outside the keys.
    if (next < 1) return (next ? this.keys.at(-1)! : this.keys[0]!).v;
    const [a, b] = [this.keys[next - 1]!, this.keys[next]!];
    if (a.out === HOLD || this.kind === "shape") return a.v;
    const [from, to] = [list(a.v), list(b.v)];
    const dt = b.t - a.t;
    const u = (t - a.t) / dt;
    const done = from.map((_, d) => {
      // Spatial values are eased along their path, so all dimensions share one speed. From (0, 0)
      // to (30, 40) in 2 seconds the way is 50 and the average 25. Other kinds ease each dimension
      // by its own change.
      const way = this.isSpatial ? Math.hypot(...from.map((v, i) => to[i]! - v)) : to[d]! - from[d]!;
      const average = way / dt;
      const linear = (one: number) => one !== BEZIER;
      const k = this.isSpatial ? 0 : d;
      const third = { speed: average, influence: 100 / 3 };
      return progress(u, linear(a.out) ? third : a.after[k]!, linear(b.into) ? third : b.before[k]!, average);
    });
    const mixed = from.map((v, d) => v + (to[d]! - v) * done[d]!);
    return Array.isArray(a.v) ? mixed : mixed[0]!;
  }
}

/**
 * A recipe builds a property only when it gets a layer, so one shared definition can serve many
 * layers.
 */
type Recipe = (layer: Owner) => Child;
export type Child = Property | Group;

export const prop =
  (match: string, kind: Kind, value: Value, range?: [number, number]): Recipe =>
  (layer) =>
    new Property(match, kind, value, layer, range);
export const group =
  (match: string, ...children: Recipe[]): Recipe =>
  (layer) =>
    new Group(
      match,
      children.map((child) => child(layer)),
      {},
      layer,
    );
const list0 =
  (match: string, ...allowed: Recipe[]): Recipe =>
  (layer) =>
    new Group(match, [], Object.fromEntries(allowed.map((make) => [make(layer).matchName, make])), layer);

/** Returns a group's child as a script holds it. The reference becomes invalid when a sibling is added or moved. */
function reference<T extends Child>(target: T, parent: Group): T {
  // The counter is remembered at creation. As soon as the parent's counter moves on, each read or
  // write through this reference fails.
  const born = parent.changes;
  const check = () => born === parent.changes || fail("Object is invalid");
  return new Proxy(target, {
    get(_, name) {
      check();
      const value = Reflect.get(target, name, target);
      // Methods are bound to the real object because private fields don't exist on the proxy, and
      // `moveTo` wouldn't find the proxy among the parent's children.
      return typeof value === "function" ? value.bind(target) : value;
    },
    set(_, name, value) {
      check();
      return Reflect.set(target, name, value, target);
    },
  });
}

export class Group {
  changes = 0;
  #name?: string;
  enabled = true;
  maskMode = 0;
  inverted = false;
  parent: Group | null = null;

  constructor(
    readonly matchName: string,
    readonly children: Child[],
    private readonly allowed: Record<string, Recipe>,
    private readonly owner: Owner,
  ) {
    for (const child of children) if (child instanceof Group) child.parent = this;
  }

  get name() {
    return this.#name ?? this.matchName;
  }
  set name(name: string) {
    this.owner.touch();
    this.#name = name;
  }

  get numProperties() {
    return this.children.length;
  }

  /**
   * Counts from 1, and is 0 for a group without a parent.
   */
  get propertyIndex() {
    return (this.parent?.children.indexOf(this) ?? -1) + 1;
  }

  property(which: string | number): Child | null {
    const found =
      typeof which === "number"
        ? this.children[which - 1]
        : this.children.find((child) => child.matchName === which || (child as Group).name === which);
    // An unknown number throws, while an unknown name gives null, so scripts can test for a name.
    if (!found) return typeof which === "number" ? fail(`No property ${which}`) : null;
    return reference(found, this);
  }

  addProperty(match: string): Child {
    this.owner.touch();
    const made = (this.allowed[match] ?? fail(`Can not add a property with name "${match}"`))(this.owner);
    if (made instanceof Group) made.parent = this;
    this.children.push(made);
    // Must come before the new reference is made. That way the new one is valid while those to its
    // siblings are not.
    this.changes++;
    return reference(made, this);
  }

  moveTo(index: number) {
    this.owner.touch();
    const { children } = this.parent!;
    if (index < 1 || index > children.length) fail("Index out of range");
    children.splice(children.indexOf(this), 1);
    children.splice(index - 1, 0, this);
    // This also invalidates the reference that `moveTo` was called on, so a script has to fetch
    // the group again. The index is the final position: moving A to 3 in A, B, C gives B, C, A.
    this.parent!.changes++;
  }
}

const percent: [number, number] = [0, 100];
export const TRANSFORM = group(
  "ADBE Transform Group",
  prop("ADBE Anchor Point", "threeSpatial", [0, 0, 0]),
  prop("ADBE Position", "threeSpatial", [0, 0, 0]),
  prop("ADBE Scale", "three", [100, 100, 100]),
  prop("ADBE Rotate Z", "one", 0),
  prop("ADBE Opacity", "one", 100, percent),
);
export const MASKS = list0(
  "ADBE Mask Parade",
  group(
    "ADBE Mask Atom",
    prop("ADBE Mask Shape", "shape", new PathShape()),
    prop("ADBE Mask Feather", "two", [0, 0]),
    prop("ADBE Mask Opacity", "one", 100, percent),
    prop("ADBE Mask Offset", "one", 0),
  ),
);
/**
 * Adds a display name, so that `Group.property` finds the child by "Master Hue" as well as by its
 * match name.
 */
const called =
  (name: string, make: Recipe): Recipe =>
  (layer) =>
    Object.assign(make(layer), { name });
export const EFFECTS = list0(
  "ADBE Effect Parade",
  group(
    "ADBE HUE SATURATION",
    called("Channel Range", prop("ADBE HUE SATURATION-0002", "shape", new PathShape())),
    called("Master Hue", prop("ADBE HUE SATURATION-0003", "one", 0)),
    called("Master Saturation", prop("ADBE HUE SATURATION-0004", "one", 0)),
  ),
  group("Color Balance", ...[4, 5, 6].map((n) => prop(`Color Balance-000${n}`, "one", 0))),
  group(
    "ADBE Brightness & Contrast",
    prop("Brightness", "one", 0),
    prop("ADBE BrightnessContrast-0002", "one", 0),
  ),
);
/**
 * A new vector group comes with its transform but an empty contents list. Dashes are a list as
 * well, so a new stroke has none until a script adds them.
 */
export const SHAPES = list0(
  "ADBE Root Vectors Group",
  group(
    "ADBE Vector Group",
    list0(
      "ADBE Vectors Group",
      group("ADBE Vector Shape - Group", prop("ADBE Vector Shape", "shape", new PathShape())),
      group(
        "ADBE Vector Filter - Trim",
        prop("ADBE Vector Trim Start", "one", 0),
        prop("ADBE Vector Trim End", "one", 100),
        prop("ADBE Vector Trim Offset", "one", 0),
      ),
      group(
        "ADBE Vector Graphic - Stroke",
        prop("ADBE Vector Composite Order", "one", 1, [1, 2]),
        prop("ADBE Vector Stroke Color", "colour", [1, 1, 1, 1]),
        prop("ADBE Vector Stroke Width", "one", 2),
        prop("ADBE Vector Stroke Opacity", "one", 100, percent),
        prop("ADBE Vector Stroke Line Cap", "one", 1, [1, 3]),
        prop("ADBE Vector Stroke Line Join", "one", 1, [1, 3]),
        list0(
          "ADBE Vector Stroke Dashes",
          prop("ADBE Vector Stroke Dash 1", "one", 10),
          prop("ADBE Vector Stroke Gap 1", "one", 10),
        ),
      ),
      group(
        "ADBE Vector Graphic - Fill",
        prop("ADBE Vector Fill Color", "colour", [1, 0, 0, 1]),
        prop("ADBE Vector Fill Opacity", "one", 100, percent),
      ),
    ),
    group(
      "ADBE Vector Transform Group",
      prop("ADBE Vector Anchor", "twoSpatial", [0, 0]),
      prop("ADBE Vector Position", "twoSpatial", [0, 0]),
      prop("ADBE Vector Scale", "two", [100, 100]),
      prop("ADBE Vector Rotation", "one", 0),
      prop("ADBE Vector Group Opacity", "one", 100, percent),
    ),
  ),
);
