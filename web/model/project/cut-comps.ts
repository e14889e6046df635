import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { dropInvalid } from "../mend";
import { originOf } from "../pieces";
import { namedBy, newId } from "../refs";
import { documentUpgrades, Project, type SavedComp } from "./api";
import { offsetAt } from "./timing";

declare module "../../core/records" {
  interface Composition {
    /**
     * Set if the composition was cut together with a clip that shows it. It then only contains what lies
     * between the times `from` and `to`. `duration` is its duration before the cut.
     *
     * `clip` is the same for all compositions that come from the same one by cuts: the `pieceOf` of the clip
     * that was cut first. `lost` contains the numbers of the layers (`originOf`) that the cuts have taken from
     * the composition, such as "1-3 7" for L1, L2, L3 and L7. Both are missing if an earlier version of the
     * program has cut the composition.
     */
    cut?: { from?: number; to?: number; duration: number; clip?: string; lost?: string };
  }
  interface Layer {
    /** Start, end and fades of the layer before it was shortened together with its composition. */
    uncut?: { start?: number; fadeIn?: number; end?: number; fadeOut?: number };
  }
}

export const TOLERANCE = 1e-3;

/** Returns the times between which the composition was left by cuts. */
export const limitsOf = ({ cut }: Composition) => ({
  from: cut?.from ?? Number.NEGATIVE_INFINITY,
  to: cut?.to ?? Number.POSITIVE_INFINITY,
});

const numberOf = (layer: Layer): number => Project.idNum(originOf(layer));

/**
 * Whether a cut has taken this layer wholly from the composition. False if an earlier version of the program
 * has cut it, because that version didn't note the layers.
 */
export function wasTaken({ cut }: Composition, layer: Layer): boolean {
  const number = numberOf(layer);
  return String(cut?.lost ?? "")
    .split(" ")
    .some((range) => {
      const [first = "", last = first] = range.split("-");
      return first !== "" && Number(first) <= number && number <= Number(last);
    });
}

/**
 * Writes numbers as ranges: "1-3 7" means 1, 2, 3 and 7. A list of all numbers would enlarge the saved
 * project, since a scene may have hundreds of drawings, and many cuts.
 */
function rangesOf(numbers: readonly number[]): string {
  const ranges: [first: number, last: number][] = [];
  for (const number of numbers.toSorted((a, b) => a - b)) {
    const range = ranges.at(-1);
    if (range && number <= range[1] + 1) range[1] = number;
    else ranges.push([number, number]);
  }
  return ranges.map(([first, last]) => (first === last ? first : `${first}-${last}`)).join(" ");
}

/** Returns the layers together with all those of `all` that they need, for example as parent or matte. */
export function withNeeded(layers: readonly Layer[], all: readonly Layer[]): Set<Layer> {
  const needed = new Set(layers);
  for (const layer of needed) {
    const ids = namedBy(layer, "layer");
    for (const other of all) if (ids.has(other.id)) needed.add(other);
  }
  return needed;
}

/**
 * Notes where a composition was cut together with the clip `pieceOf`, and which of the layers that it had
 * `before` it has lost. A clip of which a piece is left isn't lost.
 */
export function rememberCut(
  { comp, layers }: CompData,
  limits: { from: number } | { to: number },
  pieceOf: string,
  before: readonly Layer[],
): void {
  const cut = comp.cut ?? { duration: comp.duration, clip: pieceOf, lost: "" };
  const left = new Set(layers.map(originOf));
  const taken = before.filter((layer) => !left.has(originOf(layer)) && !wasTaken(comp, layer));
  comp.cut = { ...cut, ...limits };
  if (cut.lost !== undefined) comp.cut.lost = `${cut.lost} ${rangesOf(taken.map(numberOf))}`.trim();
}

/**
 * Call this for compositions that are imported together, before their layers get new ids. The parts of a cut
 * scene then still belong together, but not to parts of the same scene that are in the project already.
 */
export function renewCuts(comps: readonly SavedComp[]): void {
  const mark = newId("pc");
  for (const { comp, layers = [] } of comps) {
    // Damaged files may contain anything here.
    if (!util.isRecord(comp.cut)) continue;
    comp.cut.clip = (comp.cut.clip ?? "") + mark;
    for (const layer of layers) layer.origin ??= layer.id;
    // Layers that are created from now on must not get the numbers that the composition has noted.
    const numbers = String(comp.cut.lost ?? "").split(/[ -]/);
    const { project } = App;
    project.nextLayerId = Math.max(
      project.nextLayerId,
      ...numbers.map((number) => Project.idNum(number) + 1),
    );
  }
}

/** Damaged files may contain anything in `cut` and `uncut`. Removes what can't be used. */
documentUpgrades.add({
  id: "cuts",
  run(comps) {
    for (const { comp, layers } of comps) {
      dropInvalid(comp, { cut: {} });
      dropInvalid(comp.cut ?? {}, { from: 0, to: 0, duration: 0, clip: "", lost: "" });
      for (const layer of layers) {
        dropInvalid(layer, { uncut: {} });
        dropInvalid(layer.uncut ?? {}, { start: 0, fadeIn: 0, end: 0, fadeOut: 0 });
      }
    }
  },
});

/** Whether the layer ends where its composition was cut, but lasted longer before. */
export function endsAtCut(layer: Layer, comp: Composition): boolean {
  const { to } = limitsOf(comp);
  return Math.abs(Project.layerEnd(layer) - to) < TOLERANCE && (layer.uncut?.end ?? to) > to + TOLERANCE;
}

/** Whether the layer begins where its composition was cut, but began earlier before. */
export function beginsAtCut(layer: Layer, comp: Composition): boolean {
  const { from } = limitsOf(comp);
  return Math.abs(layer.start - from) < TOLERANCE && (layer.uncut?.start ?? from) < from - TOLERANCE;
}

/** Ends a layer at the time `to`, where its composition is cut. */
export function cutEnd(layer: Layer, comp: Composition, to: number): void {
  if (!endsAtCut(layer, comp))
    layer.uncut = { ...layer.uncut, end: Project.layerEnd(layer), fadeOut: layer.fadeOut };
  layer.dur = util.exactTime(to - layer.start, comp.fps);
  layer.fadeOut = 0;
}

/** Begins a layer at another time. Its end and what it shows at each time stay the same. */
export function moveStart(layer: Layer, start: number, fps: number): void {
  layer.dur = util.exactTime(Project.layerEnd(layer) - start, fps);
  layer.srcOffset = offsetAt(layer, start, fps);
  layer.start = start;
}

/** Begins a layer at the time `from`, where its composition is cut. */
export function cutStart(layer: Layer, comp: Composition, from: number): void {
  if (!beginsAtCut(layer, comp)) layer.uncut = { ...layer.uncut, start: layer.start, fadeIn: layer.fadeIn };
  moveStart(layer, from, comp.fps);
  layer.fadeIn = 0;
}

/** Lets a layer that ended at a cut last until `to` again, but not longer than before the cut. */
export function growEnd(layer: Layer, fps: number, to: number): void {
  const { end = to, fadeOut = 0 } = layer.uncut!;
  layer.dur = util.exactTime(Math.min(to, end) - layer.start, fps);
  if (to >= end) layer.fadeOut = fadeOut;
}

/** Lets a layer that began at a cut begin at `from` again, but not earlier than before the cut. */
export function growStart(layer: Layer, fps: number, from: number): void {
  const { start = from, fadeIn = 0 } = layer.uncut!;
  moveStart(layer, Math.max(from, start), fps);
  if (from <= start) layer.fadeIn = fadeIn;
}

/** Gives a layer back what the cuts of its composition have taken from it. */
export function makeWhole(layer: Layer, comp: Composition): void {
  if (endsAtCut(layer, comp)) growEnd(layer, comp.fps, Number.POSITIVE_INFINITY);
  if (beginsAtCut(layer, comp)) growStart(layer, comp.fps, Number.NEGATIVE_INFINITY);
}

/** Deletes all layers except `kept` and those that the kept layers need, for example as parent or matte. */
export function deleteUnneeded(data: CompData, kept: readonly Layer[]): void {
  const needed = withNeeded(kept, data.layers);
  // Layers that are only kept for others get back what earlier cuts took from them. Otherwise they would be
  // too short when the composition grows again.
  for (const layer of needed) if (!kept.includes(layer)) makeWhole(layer, data.comp);
  for (const layer of data.layers) if (!needed.has(layer)) Project._pauseLayer(layer);
  data.layers = data.layers.filter((layer) => needed.has(layer));
}
