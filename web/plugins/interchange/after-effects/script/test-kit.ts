/**
 * Stands in for After Effects: its scripting objects, as far as the import script uses them, with what the real ones
 * refuse. References to a group's children end when one of them is added or moved; properties take only their own
 * number of values and ease entries; locked layers can't be changed. It can tell what a property is at a time.
 */
type Value = number | number[] | PathShape | TextDoc;
type Ease = { speed: number; influence: number };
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

const fail = (message: string): never => {
  throw new Error(message);
};

const LINEAR = 6612;
const BEZIER = 6613;
const HOLD = 6614;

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
/** Properties with a path through space have one speed. */
const eases = (kind: Kind) => (kind.endsWith("Spatial") || kind === "colour" ? 1 : SIZE[kind]);

/** The part of the way that is done at a part of the time, by the curve between two keys. */
function progress(u: number, a: Ease, b: Ease, average: number): number {
  const [ax, bx] = [a.influence / 100, 1 - b.influence / 100];
  const ay = average ? (a.speed / average) * ax : 0;
  const by = average ? 1 - (b.speed / average) * (1 - bx) : 1;
  const at = (s: number, p: number, q: number) => 3 * (1 - s) ** 2 * s * p + 3 * (1 - s) * s * s * q + s ** 3;
  let [low, high] = [0, 1];
  for (let i = 0; i < 50; i++) {
    const middle = (low + high) / 2;
    if (at(middle, ax, bx) < u) low = middle;
    else high = middle;
  }
  return at(low, ay, by);
}

const list = (value: Value): number[] => (Array.isArray(value) ? value : [value as number]);

export class Property {
  keys: Key[] = [];
  expression = "";
  expressionEnabled = false;
  enabled = true;
  straight = 0;

  constructor(
    readonly matchName: string,
    readonly kind: Kind,
    private still: Value,
    private readonly owner: Layer,
    private readonly range?: [number, number],
  ) {}

  get isSpatial() {
    return this.kind.endsWith("Spatial");
  }

  get value(): Value {
    return this.still;
  }

  get expressionError() {
    return /lỗi/.test(this.expression) ? "Error at line 1" : "";
  }

  #accept(value: Value): Value {
    this.owner.touch();
    if (this.kind === "shape") return value instanceof PathShape ? value : fail("Value is not a shape");
    if (this.kind === "text") return value instanceof TextDoc ? value : fail("Value is not a text document");
    const numbers = list(value);
    const long = SIZE[this.kind];
    if (numbers.length !== long && !(long === 3 && numbers.length === 2))
      fail(`Value array does not have ${long} elements`);
    if (!numbers.every(Number.isFinite)) fail("Value is not a number");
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
    this.keys = this.keys.filter((key) => key.t !== t);
    this.keys.push({ t, v, into: LINEAR, out: LINEAR, before: eased(), after: eased() });
    this.keys.sort((a, b) => a.t - b.t);
  }

  #key(index: number): Key {
    this.owner.touch();
    return this.keys[index - 1] ?? fail(`No key ${index}`);
  }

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
    this.straight++;
  }

  at(t: number): Value {
    const next = this.keys.findIndex((key) => key.t > t + 1e-6);
    if (!this.keys.length) return this.still;
    if (next < 1) return (next ? this.keys.at(-1)! : this.keys[0]!).v;
    const [a, b] = [this.keys[next - 1]!, this.keys[next]!];
    if (a.out === HOLD || this.kind === "shape") return a.v;
    const [from, to] = [list(a.v), list(b.v)];
    const dt = b.t - a.t;
    const u = (t - a.t) / dt;
    const done = from.map((_, d) => {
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

type Recipe = (layer: Layer) => Child;
type Child = Property | Group;

const prop =
  (match: string, kind: Kind, value: Value, range?: [number, number]): Recipe =>
  (layer) =>
    new Property(match, kind, value, layer, range);
const group =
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

/** A group as the script holds it: the reference ends when a sibling is added or moved. */
function reference<T extends Child>(target: T, parent: Group): T {
  const born = parent.changes;
  const check = () => born === parent.changes || fail("Object is invalid");
  return new Proxy(target, {
    get(_, name) {
      check();
      const value = Reflect.get(target, name, target);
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
    private readonly owner: Layer,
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

  get propertyIndex() {
    return (this.parent?.children.indexOf(this) ?? -1) + 1;
  }

  property(which: string | number): Child | null {
    const found =
      typeof which === "number"
        ? this.children[which - 1]
        : this.children.find((child) => child.matchName === which || (child as Group).name === which);
    if (!found) return typeof which === "number" ? fail(`No property ${which}`) : null;
    return reference(found, this);
  }

  addProperty(match: string): Child {
    this.owner.touch();
    const made = (this.allowed[match] ?? fail(`Can not add a property with name "${match}"`))(this.owner);
    if (made instanceof Group) made.parent = this;
    this.children.push(made);
    this.changes++;
    return reference(made, this);
  }

  moveTo(index: number) {
    this.owner.touch();
    const { children } = this.parent!;
    if (index < 1 || index > children.length) fail("Index out of range");
    children.splice(children.indexOf(this), 1);
    children.splice(index - 1, 0, this);
    this.parent!.changes++;
  }
}

const percent: [number, number] = [0, 100];
const TRANSFORM = group(
  "ADBE Transform Group",
  prop("ADBE Anchor Point", "threeSpatial", [0, 0, 0]),
  prop("ADBE Position", "threeSpatial", [0, 0, 0]),
  prop("ADBE Scale", "three", [100, 100, 100]),
  prop("ADBE Rotate Z", "one", 0),
  prop("ADBE Opacity", "one", 100, percent),
);
const MASKS = list0(
  "ADBE Mask Parade",
  group(
    "ADBE Mask Atom",
    prop("ADBE Mask Shape", "shape", new PathShape()),
    prop("ADBE Mask Feather", "two", [0, 0]),
    prop("ADBE Mask Opacity", "one", 100, percent),
    prop("ADBE Mask Offset", "one", 0),
  ),
);
const EFFECTS = list0(
  "ADBE Effect Parade",
  group(
    "ADBE Brightness & Contrast",
    prop("Brightness", "one", 0),
    prop("ADBE BrightnessContrast-0002", "one", 0),
  ),
);
const SHAPES = list0(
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

interface Source {
  width: number;
  height: number;
  hasAudio?: boolean;
  color?: number[];
  /** Of a sequence the first picture. */
  file?: string;
  /** Pictures a second of a sequence. */
  fps?: number;
  comp?: Comp;
}

export class Layer {
  #locked = false;
  #name: string;
  #in = 0;
  #out: number;
  startTime = 0;
  enabled = true;
  audioEnabled = true;
  label = 0;
  shy = false;
  comment = "";
  adjustmentLayer = false;
  parent: Layer | null = null;
  trackMatteType = 0;
  trackMatteLayer: Layer | null = null;
  readonly parts: Child[];

  constructor(
    readonly comp: Comp,
    readonly source: Source,
    name: string,
    readonly kind: string,
  ) {
    this.#name = name;
    this.#out = comp.duration;
    const text = prop("ADBE Text Document", "text", new TextDoc(name));
    const recipes = [TRANSFORM, MASKS, EFFECTS];
    if (kind === "shape") recipes.push(SHAPES);
    if (kind === "text") recipes.push(group("ADBE Text Properties", text));
    if (source.hasAudio) recipes.push(group("ADBE Audio Group", prop("ADBE Audio Levels", "two", [0, 0])));
    this.parts = recipes.map((make) => make(this));
    if (comp.offersMattes) {
      Object.assign(this, {
        setTrackMatte: (layer: Layer, type: number) => {
          this.touch();
          layer.enabled = false;
          Object.assign(this, { trackMatteLayer: layer, trackMatteType: type });
        },
      });
    }
  }

  touch() {
    if (this.#locked) fail(`Layer "${this.#name}" is locked`);
  }
  set locked(on: boolean) {
    this.#locked = on;
  }
  get locked() {
    return this.#locked;
  }
  get name() {
    return this.#name;
  }
  set name(name: string) {
    this.touch();
    this.#name = name;
  }
  get inPoint() {
    return this.#in;
  }
  set inPoint(t: number) {
    if (t >= this.#out) fail("In point must be before the out point");
    this.#in = t;
  }
  get outPoint() {
    return this.#out;
  }
  set outPoint(t: number) {
    if (t <= this.#in) fail("Out point must be after the in point");
    this.#out = t;
  }
  get index() {
    return this.comp.all.indexOf(this) + 1;
  }
  get width() {
    return this.source.width;
  }
  get height() {
    return this.source.height;
  }
  get hasAudio() {
    return Boolean(this.source.hasAudio);
  }
  get transform() {
    return this.parts[0] as Group;
  }

  property(match: string): Child | null {
    return this.parts.find((part) => part.matchName === match) ?? null;
  }

  sourceRectAtTime() {
    return { left: -50, top: -30, width: 100, height: 40 };
  }

  setParentWithJump(layer: Layer) {
    this.touch();
    for (let up: Layer | null = layer; up; up = up.parent) if (up === this) fail("Parents can't form a loop");
    this.parent = layer;
  }

  duplicate(): Layer {
    const copy = new Layer(this.comp, this.source, this.#name, this.kind);
    this.comp.all.splice(this.comp.all.indexOf(this), 0, copy);
    return copy;
  }

  moveBefore(layer: Layer) {
    const { all } = this.comp;
    all.splice(all.indexOf(this), 1);
    all.splice(all.indexOf(layer), 0, this);
  }

  /** What a property of its transform is at a time. */
  at(match: string, t: number): number[] {
    return list((this.transform.children.find((one) => one.matchName === match) as Property).at(t));
  }

  /** Where a point of the layer is in the composition. */
  toComp(t: number, [x, y]: readonly [number, number]): [number, number] {
    const [ax, ay] = this.at("ADBE Anchor Point", t);
    const [px, py] = this.at("ADBE Position", t);
    const [sx, sy] = this.at("ADBE Scale", t);
    const angle = (this.at("ADBE Rotate Z", t)[0]! * Math.PI) / 180;
    const [u, v] = [((x - ax!) * sx!) / 100, ((y - ay!) * sy!) / 100];
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const point: [number, number] = [px! + u * cos - v * sin, py! + u * sin + v * cos];
    return this.parent ? this.parent.toComp(t, point) : point;
  }
}

export class Comp {
  readonly all: Layer[] = [];
  bgColor: number[] = [];
  parentFolder: unknown;
  hideShyLayers = false;
  opened = 0;

  constructor(
    readonly name: string,
    readonly width: number,
    readonly height: number,
    readonly duration: number,
    readonly frameRate: number,
    readonly offersMattes: boolean,
  ) {
    const sized = [width, height].every((side) => Number.isInteger(side) && side >= 4 && side <= 30_000);
    if (!name || !sized || !(duration > 0 && duration <= 10_800)) fail("Composition out of range");
  }

  #add(source: Source, name: string, kind: string): Layer {
    const layer = new Layer(this, source, name, kind);
    this.all.unshift(layer);
    return layer;
  }

  readonly layers = {
    addSolid: (color: number[], name: string, width: number, height: number) =>
      this.#add({ color, width, height }, name, "solid"),
    addNull: () => this.#add({ width: 100, height: 100 }, "Null 1", "null"),
    addText: (text: string) => this.#add({ width: 0, height: 0 }, text, "text"),
    addShape: () => this.#add({ width: this.width, height: this.height }, "Shape Layer 1", "shape"),
    add: (item: (Source & { name: string }) | Comp) =>
      item instanceof Comp
        ? this.#add({ width: item.width, height: item.height, hasAudio: true, comp: item }, item.name, "comp")
        : this.#add({ ...item, hasAudio: true }, item.name, "footage"),
  };

  openInViewer() {
    this.opened++;
  }

  layer(name: string): Layer {
    return this.all.find((one) => one.name === name) ?? fail(`No layer "${name}"`);
  }
}

class FileObject {
  constructor(
    readonly fsName: string,
    private readonly disk: Disk,
  ) {}
  get absoluteURI() {
    return encodeURI(this.fsName);
  }
  get name() {
    return encodeURI(this.fsName.split("/").at(-1)!);
  }
  get exists() {
    return this.disk.files.includes(this.fsName);
  }
  get parent(): FolderObject | null {
    const path = this.fsName.slice(0, this.fsName.lastIndexOf("/"));
    return path ? new this.disk.Folder(path) : null;
  }
}

class FolderObject extends FileObject {}

/** The files that there are; a `File` made of a path may be one of them. */
class Disk {
  readonly File: new (
    path: string,
  ) => FileObject;
  readonly Folder: (new (path: string) => FolderObject) & { current?: unknown; selectDialog?(): unknown };

  constructor(readonly files: readonly string[]) {
    const disk = this;
    this.File = class extends FileObject {
      constructor(path: string) {
        super(path, disk);
      }
    };
    this.Folder = class extends FolderObject {
      constructor(path: string) {
        super(path, disk);
      }
      getFiles() {
        const inside = disk.files.filter((file) => file.startsWith(`${this.fsName}/`));
        const names = new Set(inside.map((file) => file.slice(this.fsName.length + 1).split("/")[0]!));
        return [...names].map((name) => {
          const path = `${this.fsName}/${name}`;
          return disk.files.includes(path) ? new disk.File(path) : new disk.Folder(path);
        });
      }
    };
  }
}

export interface HostOptions {
  /** All files on the disk. */
  files?: readonly string[];
  /** Where the script lies. */
  script?: string;
  /** The folder that the user chooses when asked. */
  picks?: string;
  /** From 2023 on, any layer can be a matte. */
  newMattes?: boolean;
  /** Sizes of pictures by the last part of their path. */
  sizes?: Record<string, [number, number]>;
}

/** Runs an import script and gives what it has built. */
export function runInAfterEffects(script: string, options: HostOptions = {}) {
  const { files = [], script: at = "/home/P_AE/import_P.jsx", picks, newMattes = true, sizes = {} } = options;
  const disk = new Disk(files);
  const comps: Comp[] = [];
  const imported: { file: string; sequence?: boolean; fps?: number }[] = [];
  const told: string[] = [];
  let undo = 0;
  let asked = 0;
  disk.Folder.selectDialog = () => {
    asked++;
    return picks ? new disk.Folder(picks) : null;
  };
  const app = {
    beginUndoGroup: () => undo++,
    endUndoGroup: () => undo--,
    project: {
      items: {
        addFolder: (name: string) => ({ name }),
        addComp: (name: string, w: number, h: number, _pixel: number, dur: number, fps: number) => {
          const comp = new Comp(name, w, h, dur, fps, newMattes);
          comps.push(comp);
          return comp;
        },
      },
      importFile({ file, sequence }: { file: FileObject; sequence?: boolean }) {
        const name = file.fsName.split("/").at(-1)!;
        const [width, height] = sizes[name] ?? [64, 32];
        const entry: (typeof imported)[number] = { file: file.fsName, sequence };
        imported.push(entry);
        const mainSource = {
          set conformFrameRate(fps: number) {
            entry.fps = fps;
          },
        };
        const item = { name, width, height, mainSource, file: file.fsName };
        return Object.defineProperty(item, "fps", { enumerable: true, get: () => entry.fps });
      },
    },
  };
  const globals = {
    app,
    $: { fileName: at, stack: "", writeln() {} },
    alert: (text: string) => told.push(text),
    File: disk.File,
    Folder: disk.Folder,
    ImportOptions: class {
      constructor(readonly file: FileObject) {}
    },
    Shape: PathShape,
    KeyframeEase: class {
      constructor(
        readonly speed: number,
        readonly influence: number,
      ) {
        if (!Number.isFinite(speed) || influence < 0.1 || influence > 100) fail("Ease out of range");
      }
    },
    KeyframeInterpolationType: { LINEAR, BEZIER, HOLD },
    MaskMode: { ADD: 1, SUBTRACT: 2, INTERSECT: 3, NONE: 4 },
    ParagraphJustification: { LEFT_JUSTIFY: 1, RIGHT_JUSTIFY: 2, CENTER_JUSTIFY: 3 },
    TrackMatteType: { ALPHA: 1, ALPHA_INVERTED: 2, LUMA: 3, LUMA_INVERTED: 4 },
  };
  const body = script.slice(script.indexOf("\n("));
  const run = new Function(...Object.keys(globals), `return ${body.trim()}`);
  const result = run(...Object.values(globals)) as { stats: Record<string, number>; warnings: string[] };
  const comp = (name: string) => comps.find((one) => one.name === name) ?? fail(`No composition "${name}"`);
  return { ...result, comps, comp, imported, summary: told.join("\n"), undo, asked };
}
