import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { defaultComp, willChangeHidden } from "../comp";
import { isCounterpart, piecesOf } from "../pieces";
import { passRefsOn, remapRefs } from "../refs";
import { Project } from "./api";
import { isSeen, type Span } from "./cut-comps";
import { compsWithin, hostedComp } from "./nesting";
import { ceilToFrame, floorToFrame } from "./timing";
import { compIn, timeInside } from "./within";

/**
 * Returns the id of the nested composition to be cut together with the layer; null if there is none. Switch layers
 * (which show one of several pictures) are not cut inside, because their pictures don't follow each other in time.
 */
export function cutInside(layer: Layer): string | null {
  const id = hostedComp(layer);
  const comp = Project.getCompData(id)?.comp;
  return comp && !comp.swOf ? id : null;
}

const isShared = (layer: Layer, id: string): boolean =>
  Project.storedLayers().some((other) => other !== layer && hostedComp(other) === id);

/**
 * Call this before the composition `id`, which the visible layer shows, is changed only for this layer. If hidden copies
 * of cut scenes show it too, but no other visible layer does, they get a copy of it. So the layer keeps the composition
 * that the user knows from the project panel, and to which expressions refer.
 */
function copyForHidden(layer: Layer, id: string): void {
  if (Project.allLayers().some((other) => other !== layer && hostedComp(other) === id)) return;
  const hidden = [...App.project.comps.values()].filter(({ comp }) => comp.hidden);
  const [first, ...others] = hidden.flatMap(({ layers }) => layers).filter((one) => hostedComp(one) === id);
  if (!first) return;
  hidden.forEach(willChangeHidden);
  const { layers } = Project.getCompData(id)!;
  // All hidden copies share one copy of the composition. Otherwise their number would grow with each cut.
  const copy = ownComp(first, true)!;
  remapRefs(others, { comp: (one) => (one === id ? copy.comp.id : one) });
  const copies = new Map(layers.map((one, i) => [one.id, copy.layers[i]!.id]));
  passRefsOn(copies, { instead: true, among: new Set(hidden.flatMap((data) => data.layers)) });
}

/**
 * Gives the layer its own copy of a nested composition that other layers also use. Returns the composition. `hidden`:
 * whether the layer is in a hidden composition.
 */
export function ownComp(layer: Layer, hidden = false): CompData | null {
  const id = cutInside(layer);
  if (!id) return null;
  if (!hidden) copyForHidden(layer, id);
  if (isShared(layer, id)) {
    // The layer may refer to layers inside the nested composition. `copyLayers` changes these references only in copies
    // of the layer. So copy the layer together with the composition, and then take over the fields of the copied layer.
    const [copy] = Project.copyLayers([layer], { comps: [id], hidden });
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

/** Returns all compositions in which the composition `id` is visible through `layer`, directly or at any depth. */
const compsShowing = (layer: Layer, id: string): CompData[] =>
  Project.allComps().filter(({ comp }) => comp.id !== id && Project.compPath(comp.id, id)?.includes(layer));

interface OwnCompOptions {
  /** Compositions whose layers may refer to layers in the nested one. Default: all that show it through `layer`. */
  around?: readonly CompData[];
  /** Whether the layer is in a hidden composition. */
  hidden?: boolean;
}

/**
 * If other clips show the same nested composition as `layer`, gives `layer` its own copy. Layers of the outer
 * compositions may refer to layers in the nested one, for example to link their movements. These references are changed
 * to the layers of the copy.
 */
export function ownCompWithReferences(layer: Layer, options: OwnCompOptions = {}): CompData | null {
  const { hidden = false } = options;
  const before = Project.getCompData(cutInside(layer));
  if (before && !hidden) copyForHidden(layer, before.comp.id);
  if (!before || !isShared(layer, before.comp.id)) return ownComp(layer, hidden);
  const { id } = before.comp;
  const outerComps = options.around ?? compsShowing(layer, id);
  const own = ownComp(layer, hidden)!;
  const copies = new Map(before.layers.map((one, i) => [one.id, own.layers[i]!.id]));
  const outside = outerComps.flatMap(({ layers }) => layers);
  const followers = outside.filter((one) => !Project.compUses(hostedComp(one) ?? "", id));
  passRefsOn(copies, { instead: true, among: new Set(followers) });
  return own;
}

/**
 * The parts of a cut clip show the same nested composition if no cut goes through it. The user may then move a cut into
 * it. Call this after such edits: gives `part` its own copy, so that edits in it don't change the other parts.
 */
export function separateFromOtherParts(part: Layer): void {
  const data = compIn(part);
  if (!data?.comp.cut) return;
  const otherComps = compsWithin(
    piecesOf(part).flatMap((one) => (one === part ? [] : (hostedComp(one) ?? []))),
  );
  const others = [...otherComps].flatMap((id) => Project.getCompData(id)?.layers ?? []);
  const isInOthers = (layer: Layer) =>
    others.some((one) => hostedComp(one) === hostedComp(layer) && isCounterpart(one, layer));
  const separate = ({ layers }: CompData, around: readonly CompData[], ends: readonly number[]) => {
    for (const layer of layers.filter(cutInside)) {
      const cuts = ends.filter((t) => isSeen(layer, { from: t, to: t }));
      if (!cuts.length) continue;
      const own = isInOthers(layer) ? ownCompWithReferences(layer, { around }) : compIn(layer);
      const timesInside = cuts.map((t) => timeInside([layer], t));
      if (own) separate(own, [...around, own], timesInside);
    }
  };
  separate(
    data,
    [data],
    [part.start, Project.layerEnd(part)].map((t) => timeInside([part], t)),
  );
}

/**
 * Whether a cut at this time leaves a composition that lacks whole layers, also inside nested compositions. This is
 * also the case if an earlier cut has removed layers (`cut.whole`).
 */
const lacksLayers = ({ comp, layers }: CompData, time: number): boolean =>
  Boolean(comp.cut?.whole) ||
  layers.some((layer) => {
    const inner = Project.getCompData(cutInside(layer));
    return (
      !isSeen(layer, { from: time, to: time }) || (inner && lacksLayers(inner, timeInside([layer], time)))
    );
  });

/**
 * `data` is a hidden copy of a composition that is about to be cut, and must stay uncut itself. The cut also changes
 * the nested compositions that are visible at this time. So the layers of `data` get their own copies of them.
 */
function copyCutComps(data: CompData, { from, to }: Span, around: readonly CompData[]): void {
  const { fps } = data.comp;
  // If the cut lies inside a frame, both parts of the clip show this frame.
  const frame = { from: floorToFrame(from, fps), to: ceilToFrame(to, fps) };
  const outer = [...around, data];
  for (const layer of data.layers.filter((one) => isSeen(one, frame))) {
    const inner = ownCompWithReferences(layer, { around: outer, hidden: true });
    const inside = { from: timeInside([layer], frame.from), to: timeInside([layer], frame.to) };
    if (inner) copyCutComps(inner, inside, outer);
  }
}

/**
 * Call this before the composition that a clip shows is cut into two parts. If the cut removes layers from the parts,
 * returns a hidden copy of the whole composition, from which the layers can be restored later. Otherwise returns null.
 * Nested compositions are only copied too if the cut goes through them.
 *
 * The clip itself is copied because it may contain data about these layers, such as the motions of a character. Its
 * copy is in a hidden composition of its own.
 */
export function keepWhole(clip: Layer, data: CompData, time: number): CompData | null {
  if (!lacksLayers(data, time)) return null;
  const layers = Project.copyLayers([clip], { comps: [data.comp.id], hidden: true });
  const id = Project.allocCompId();
  const home = { comp: { ...defaultComp(), id, hidden: true }, layers };
  App.project.comps.set(id, home);
  const whole = compIn(layers[0]!)!;
  copyCutComps(whole, { from: time, to: time }, [home]);
  return whole;
}
