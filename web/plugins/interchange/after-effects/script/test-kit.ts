/*
 * Runs an import script against an in-memory model of After Effects and hands back what the script
 * built. `runInAfterEffects` passes the model's objects to the script as its globals. Calls on
 * `app` create a `Comp`, its `layers` methods create each `Layer`, and a layer builds its property
 * groups from the recipes in `test-properties`. Those properties hold their layer as owner, so a
 * locked layer refuses changes deep in its tree. Broken rules throw through `fail`, and the lists
 * and counters that the calls fill are returned at the end.
 */
import {
  BEZIER,
  type Child,
  EFFECTS,
  fail,
  type Group,
  group,
  HOLD,
  LINEAR,
  list,
  MASKS,
  PathShape,
  type Property,
  prop,
  SHAPES,
  TextDoc,
  TRANSFORM,
} from "./test-properties";

/** What a layer of the fake After Effects shows: a file, a plain colour or a composition. */
interface Source {
  width: number;
  height: number;
  hasAudio?: boolean;
  color?: number[];
  /** Path of the file. For an image sequence, this is the first picture. */
  file?: string;
  /** Pictures per second of an image sequence. */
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
    // The transform recipe must stay first because the `transform` getter reads `parts[0]`. The
    // array is new for each layer, so the pushes below don't affect other layers.
    const recipes = [TRANSFORM, MASKS, EFFECTS];
    if (kind === "shape") recipes.push(SHAPES);
    if (kind === "text") recipes.push(group("ADBE Text Properties", text));
    if (source.hasAudio) recipes.push(group("ADBE Audio Group", prop("ADBE Audio Levels", "two", [0, 0])));
    // Calling the recipes here gives the layer its own property objects, with this layer as the
    // owner whose lock they check.
    this.parts = recipes.map((make) => make(this));
    // The method exists only if the composition offers it, so a script that tests for
    // `setTrackMatte` can be run down either path. Using a layer as a matte also hides it.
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
  /**
   * Doesn't go through `touch`, or a locked layer could never be unlocked.
   */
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
  /**
   * Compares with the current out point, so the order matters when both ends move. A layer from 0
   * to 10 that shall run from 12 to 15 needs `outPoint` first, because 12 is past the old end.
   * Moving to an earlier range needs `inPoint` first.
   */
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
  /**
   * Counts from 1 at the top of the stack and is worked out on each read, so it changes when
   * layers are added or moved.
   */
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

  /**
   * Returns the group itself and not a guarded reference, so it stays usable after masks or
   * effects are added inside it.
   */
  property(match: string): Child | null {
    return this.parts.find((part) => part.matchName === match) ?? null;
  }

  sourceRectAtTime() {
    return { left: -50, top: -30, width: 100, height: 40 };
  }

  /**
   * Walks up from the new parent before assigning it, which also catches a layer made its own
   * parent. `toComp` relies on this, as it would recurse forever in a loop. The transform values
   * stay as they are, so the layer can jump on screen.
   */
  setParentWithJump(layer: Layer) {
    this.touch();
    for (let up: Layer | null = layer; up; up = up.parent) if (up === this) fail("Parents can't form a loop");
    this.parent = layer;
  }

  duplicate(): Layer {
    const copy = new Layer(this.comp, this.source, this.#name, this.kind);
    // Inserting at the layer's own index puts the copy directly above it: with the layer at index
    // 2, the copy becomes 2 and the original 3.
    this.comp.all.splice(this.comp.all.indexOf(this), 0, copy);
    return copy;
  }

  moveBefore(layer: Layer) {
    const { all } = this.comp;
    all.splice(all.indexOf(this), 1);
    // The target is looked up after the removal because that shifts the indexes. Moving A before C
    // in A, B, C leaves B, C, finds C at 1 and gives B, A, C.
    all.splice(all.indexOf(layer), 0, this);
  }

  /** Returns the value of a transform property at a time. */
  at(match: string, t: number): number[] {
    return list((this.transform.children.find((one) => one.matchName === match) as Property).at(t));
  }

  /** Converts a point of the layer to coordinates of the composition. */
  toComp(t: number, [x, y]: readonly [number, number]): [number, number] {
    const [ax, ay] = this.at("ADBE Anchor Point", t);
    const [px, py] = this.at("ADBE Position", t);
    const [sx, sy] = this.at("ADBE Scale", t);
    const angle = (this.at("ADBE Rotate Z", t)[0]! * Math.PI) / 180;
    // Anchor, scale, rotation and position must be applied in this order. With anchor (10, 0),
    // scale 200, rotation 90 and position (100, 50), the point (20, 0) becomes (20, 0) here and
    // (100, 70) below.
    const [u, v] = [((x - ax!) * sx!) / 100, ((y - ay!) * sy!) / 100];
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const point: [number, number] = [px! + u * cos - v * sin, py! + u * sin + v * cos];
    // With a parent, the point is so far only in the parent's layer coordinates, so the parent
    // converts it further at the same time.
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
    // Sides must be whole numbers, but the frame rate may be a fraction such as 29.97.
    const sized = [width, height].every((side) => Number.isInteger(side) && side >= 4 && side <= 30_000);
    const timed = duration > 0 && duration <= 10_800 && frameRate >= 1 && frameRate <= 99;
    if (!name || !sized || !timed) fail("Composition out of range");
  }

  #add(source: Source, name: string, kind: string): Layer {
    const layer = new Layer(this, source, name, kind);
    // New layers go on top, so the layer added last has index 1.
    this.all.unshift(layer);
    return layer;
  }

  readonly layers = {
    addSolid: (color: number[], name: string, width: number, height: number) =>
      this.#add({ color, width, height }, name, "solid"),
    addNull: () => this.#add({ width: 100, height: 100 }, "Null 1", "null"),
    addText: (text: string) => this.#add({ width: 0, height: 0 }, text, "text"),
    addShape: () => this.#add({ width: this.width, height: this.height }, "Shape Layer 1", "shape"),
    // The spread reads the item's `fps` at this moment. A script must therefore set
    // `conformFrameRate` before it adds the footage, or the layer's source won't have the rate.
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
  /**
   * Encoded like a URI, so "my clip.png" reads as "my%20clip.png" and a script has to decode it
   * before showing or comparing it.
   */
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

/** The fake disk. Scripts see its files through their `File` and `Folder` objects. */
class Disk {
  readonly File: new (
    path: string,
  ) => FileObject;
  readonly Folder: (new (path: string) => FolderObject) & { current?: unknown; selectDialog?(): unknown };

  constructor(readonly files: readonly string[]) {
    // Inside the classes below, `this` is the new file or folder, so the disk needs a name of its
    // own.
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
        // The added slash keeps "/a" from matching "/ab/x.png". Folders exist only as parts of
        // file paths: "/a/b.png", "/a/c/d.png" and "/a/c/e.png" give the file "b.png" and, thanks
        // to the set, the folder "c" once.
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
  /** Path of the import script. */
  script?: string;
  /** Folder that the user chooses when the script asks for one. */
  picks?: string;
  /** Whether any layer can be a track matte, as in versions since 2023. */
  newMattes?: boolean;
  /** Sizes of the pictures, by file name. */
  sizes?: Record<string, [number, number]>;
}

/** Runs an import script in the fake After Effects. Returns what the script has built. */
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
    // The count is back at 0 after the run only if the script closed as many undo groups as it
    // opened.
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
        // The same object sits in `imported` and behind the item's `fps`, so a rate set after the
        // import shows up in both.
        const entry: (typeof imported)[number] = { file: file.fsName, sequence };
        imported.push(entry);
        const mainSource = {
          set conformFrameRate(fps: number) {
            entry.fps = fps;
          },
        };
        const item = { name, width, height, mainSource, file: file.fsName };
        // Must be enumerable, or the spread in `layers.add` would leave the rate out.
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
  // Drops everything before the first line that starts with a bracket. The `trim` below matters
  // too: a line break straight after `return` would end the statement and the result would be
  // undefined.
  const body = script.slice(script.indexOf("\n("));
  const run = new Function(...Object.keys(globals), `return ${body.trim()}`);
  const result = run(...Object.values(globals)) as { stats: Record<string, number>; warnings: string[] };
  const comp = (name: string) => comps.find((one) => one.name === name) ?? fail(`No composition "${name}"`);
  return { ...result, comps, comp, imported, summary: told.join("\n"), undo, asked };
}
