import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { markPieces } from "../pieces";
import { namedBy, remapRefs } from "../refs";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi, type SplitOptions } from "./api";
import { insertAt } from "./copies";
import { changedStructure } from "./layers";
import { hostedComp } from "./nesting";
import { frameFrom, frameUpTo, offsetAt } from "./timing";
import { timeInside } from "./within";

/** Closer to the cut than this, a layer lies wholly on one side of it. */
const EPS = 1e-6;

/** Makes the clip cover the frames from `from` to `to`, over the same stretch of its source as before. */
function cover(layer: Layer, from: number, to: number): void {
  const { timeOfFrame } = util;
  const start = timeOfFrame(from);
  layer.srcOffset = offsetAt(layer, start);
  layer.start = start;
  layer.dur = timeOfFrame(to - from);
}

/** Both parts count as having stayed on their row, so that neither is renamed there. */
function carryMarks(first: Layer, second: Layer): void {
  second.row = first.row;
  if (first.rt.show) second.rt.show = util.clone(first.rt.show);
  second.rt.lastRow = first.row;
  first.rt.lastRow ??= first.row;
}

/** The composition that is cut along with the layer. The pictures of a switch layer are no film to be cut. */
function cutInside(layer: Layer): string | null {
  const id = hostedComp(layer);
  const comp = Project.getCompData(id)?.comp;
  return comp && !comp.swOf ? id : null;
}

const isShared = (layer: Layer, id: string): boolean =>
  Project.allLayers().some((other) => other !== layer && hostedComp(other) === id);

/** Gives a layer a composition of its own where others show the same one. */
function ownComp(layer: Layer): CompData | null {
  const id = cutInside(layer);
  if (!id) return null;
  if (isShared(layer, id)) {
    // Whatever else of the layer leads into the composition, such as motions, has to lead into the copy.
    const [copy] = Project.copyLayers([layer], { comps: [id] });
    remapRefs([copy!], { layer: (one) => (one === copy!.id ? layer.id : one) });
    if (layer.origin) copy!.origin = layer.origin;
    const { id: _, rt: __, pieceOf: ___, ...fields } = copy!;
    for (const name of Object.keys(layer)) {
      if (!(name in copy!) && name !== "row") delete (layer as unknown as Record<string, unknown>)[name];
    }
    Object.assign(layer, fields);
  }
  return Project.getCompData(hostedComp(layer));
}

/** The compositions from which the way into this one leads through the layer. */
const seenThrough = (layer: Layer, id: string): CompData[] =>
  Project.allComps().filter(({ comp }) => comp.id !== id && Project.compPath(comp.id, id)?.includes(layer));

/**
 * The same for the clip that keeps its id. Whoever follows something in the composition through it, as pictures follow
 * a sound, goes on with the copy; whoever shows the composition himself means what he shows.
 */
function ownCompLeading(layer: Layer): CompData | null {
  const before = Project.getCompData(cutInside(layer));
  if (!before || !isShared(layer, before.comp.id)) return ownComp(layer);
  const { id } = before.comp;
  const homes = seenThrough(layer, id);
  const own = ownComp(layer)!;
  const copies = new Map(before.layers.map((one, i) => [one.id, own.layers[i]!.id]));
  for (const { layers } of homes) {
    const followers = layers.filter((one) => !Project.compUses(hostedComp(one) ?? "", id));
    const isNear = (one: string) => layers.some((other) => other.id === one);
    remapRefs(followers, { layer: (one) => (isNear(one) ? one : (copies.get(one) ?? one)) });
  }
  return own;
}

/**
 * Takes the other layers out, but for those that the kept ones follow, are cut out by or need otherwise: without them
 * the picture would jump at the cut. At their own time they show nothing on this side of it.
 */
function keepOnly(data: CompData, kept: readonly Layer[]): void {
  const needed = new Set(kept);
  for (const layer of needed) {
    const ids = namedBy(layer, "layer");
    for (const other of data.layers) if (ids.has(other.id)) needed.add(other);
  }
  for (const layer of data.layers) if (!needed.has(layer)) Project._pauseLayer(layer);
  data.layers = data.layers.filter((layer) => needed.has(layer));
}

/**
 * Leaves what lies before the cut. Layers that run across it end there, and what they show as well. At another frame
 * rate the cut lies between two frames; the one that it goes through is still seen.
 */
function keepHead(data: CompData | null, cut: number): void {
  if (!data) return;
  const end = frameFrom(cut, data.comp.fps);
  const kept = data.layers.filter(({ start }) => start < cut - EPS);
  keepOnly(data, kept);
  for (const layer of kept) {
    if (Project.layerEnd(layer) <= end + EPS) continue;
    keepHead(ownCompLeading(layer), timeInside([layer], cut));
    layer.dur = util.exactTime(end - layer.start, data.comp.fps);
    layer.fadeOut = 0;
  }
}

/** Leaves what lies after the cut, at its time. */
function keepTail(data: CompData | null, cut: number): void {
  if (!data) return;
  const { fps } = data.comp;
  const start = frameUpTo(cut, fps);
  const kept = data.layers.filter((layer) => Project.layerEnd(layer) > cut + EPS);
  keepOnly(data, kept);
  for (const layer of kept) {
    if (layer.start >= start - EPS) continue;
    keepTail(ownComp(layer), timeInside([layer], cut));
    layer.dur = util.exactTime(Project.layerEnd(layer) - start, fps);
    layer.srcOffset = offsetAt(layer, start, fps);
    layer.start = start;
    layer.fadeIn = 0;
  }
}

export const splitting = {
  split(layer: Layer, time: number, options: SplitOptions = {}): Layer | null {
    const cut = util.frameOf(time);
    const from = util.frameOf(layer.start);
    const to = util.frameOf(Project.layerEnd(layer));
    if (cut <= from || cut >= to) return null;
    const inner = options.shallow ? null : cutInside(layer);
    const [second] = Project.copyLayers([layer], { comps: inner ? [inner] : [], piece: true }) as [Layer];
    cover(second, cut, to);
    cover(layer, from, cut);
    second.fadeIn = 0;
    layer.fadeOut = 0;
    carryMarks(layer, second);
    insertAt(layer, second);
    markPieces(layer, second);
    if (inner) {
      keepTail(Project.getCompData(second.data.compId), second.srcOffset);
      keepHead(ownCompLeading(layer), second.srcOffset);
      App.emit("comps:changed");
    }
    if (options.newRow) Tracks.moveToNewRow([second], layer.row ?? null);
    else Tracks.normalize();
    App.setSelection([second.id]);
    changedStructure();
    return second;
  },
} satisfies Partial<ProjectApi>;
