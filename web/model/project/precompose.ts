import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { piecesOf } from "../pieces";
import { type NestedLayers, type RefMaps, refs } from "../refs";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi } from "./api";
import { insertAt } from "./copies";
import { durationBeforeCut } from "./cut-comps";
import { isCharacterOpen } from "./figure-parts";
import { changedStructure } from "./layers";
import { leaveCarriers, rememberPlaces } from "./leaving";
import { cutLike, groupsOfAll, makeWholeInside } from "./regrow";
import { offsetAt } from "./timing";

const MIN_DURATION = 0.5;

/**
 * `part` and `other` are parts of the same cut clip, which may have been moved apart since the cut. Returns whether
 * `layer`, a child of `part`, stays where it is if `other` becomes its parent.
 */
function staysInPlace(part: Layer, other: Layer, layer: Layer): boolean {
  const from = Math.max(part.start, layer.start);
  const to = Math.min(Project.layerEnd(part), Project.layerEnd(layer));
  const { localMatrix } = App.Renderer;
  const differs = (t: number) =>
    localMatrix(part, t).some((value, i) => Math.abs(value - localMatrix(other, t)[i]!) > 0.01);
  return to <= from || ![from, (from + to) / 2, to - 1e-3].some(differs);
}

/**
 * Some layers (`inside`) are about to move into a new composition. Removes references between them and all other
 * layers, because parents and mattes must be in the same composition. Layers that lose their parent keep moving as
 * before.
 */
function cutLinks(inside: ReadonlySet<Layer>): void {
  // Returns `other`, the parent or matte of `layer`, if both will be in the same composition. If not, another part of
  // the same cut clip may take its place.
  const partInSameComp = (layer: Layer, other: Layer | null) => {
    const isInSameComp = (one: Layer) => inside.has(one) === inside.has(layer);
    return other && (isInSameComp(other) ? other : piecesOf(other).find(isInSameComp));
  };
  const mustDetach = (layer: Layer, carrier: Layer) => {
    const kept = partInSameComp(layer, carrier);
    const lost = piecesOf(carrier).filter((part) => inside.has(part) !== inside.has(layer));
    return !kept || lost.some((part) => !staysInPlace(part, kept, layer));
  };
  leaveCarriers(App.project.layers, { mustDetach });
  for (const layer of App.project.layers) {
    layer.parent &&= partInSameComp(layer, App.getLayer(layer.parent))?.id ?? null;
    const source = partInSameComp(layer, App.getLayer(layer.matte?.src));
    if (layer.matte && source) layer.matte.src = source.id;
    else delete layer.matte;
  }
}

/**
 * Copies the names, parents and mattes of timeline rows to the new composition. `Tracks.normalize` later removes
 * links to rows that the new composition doesn't contain.
 */
function carryRows(moved: readonly Layer[], from: Composition, to: Composition): void {
  const carried = new Set(moved.map(({ row }) => row));
  const rows = Object.entries(from.rows ?? {}).filter(([id]) => carried.has(id));
  if (rows.length) to.rows = util.clone(Object.fromEntries(rows));
}

function hostLayer({ comp }: CompData, start: number, end: number): Layer {
  const host = Project.makeBase("comp", comp.name);
  host.data = { compId: comp.id };
  host.start = start;
  // The clip lasts as long as the layers that were moved into the new composition, which may itself be longer.
  host.dur = util.exactTime(end - start);
  Project.ensureRt(host);
  return host;
}

/**
 * Cuts off the parts of a clip that are outside the composition. Otherwise the clip would make the composition
 * longer.
 */
function trimToComp(clip: Layer, duration: number): void {
  const from = Math.max(0, clip.start);
  const to = Math.min(Project.layerEnd(clip), duration);
  if (to <= from) return;
  clip.srcOffset = offsetAt(clip, from);
  Object.assign(clip, { start: from, dur: to - from });
}

/**
 * Copies a layer from one composition to another. The copy appears at the same place, even if the layer's parent or bone
 * isn't in the other composition.
 */
function copyAcross(layer: Layer, from: string, to: string, insert: (copy: Layer) => void): Layer {
  const [moveToOldPlace] = Project.withComp(from, () => rememberPlaces([layer]));
  return Project.withComp(to, () => {
    // The copy keeps references to layers of other compositions, except those that only work within one composition
    // ("together"), such as a parent.
    const idAfterCopy: RefMaps["layer"] = (id, ifUncopied) =>
      App.getLayer(id) || (ifUncopied && ifUncopied !== "together") ? id : null;
    const [copy] = Project.copyLayers([layer], { outside: { layer: idAfterCopy } }) as [Layer];
    insert(copy);
    moveToOldPlace!(copy);
    return copy;
  });
}

/**
 * Layers were moved into a new composition, which the layer `host` shows. Returns a function that copies a layer,
 * either to the top of the new composition ("inside") or to the open composition, right above `host` ("outside").
 */
function copyFunctionFor({ comp, layers }: CompData, host: Layer): NestedLayers["copy"] {
  let top = host;
  return (layer, where) => {
    const outer = App.project.comp.id;
    const inside = where === "inside";
    const copy = inside
      ? copyAcross(layer, outer, comp.id, (one) => layers.unshift(one))
      : copyAcross(layer, comp.id, outer, (one) => insertAt(top, one));
    const shift = inside ? -host.start : host.start;
    copy.start = util.exactTime(copy.start + shift);
    Anim.shiftKeys(copy, shift);
    if (inside) trimToComp(copy, comp.duration);
    else top = copy;
    return copy;
  };
}

/**
 * Whether the layers are everything that a part of a cut scene contains. What the cut has taken then returns into their
 * new composition, so this must have the same times as the scene. A single layer, such as a photo, doesn't count.
 */
function isEverything(moved: readonly Layer[]): boolean {
  const { comp, layers } = App.project;
  const isScene = moved.length > 1 || groupsOfAll({ comp, layers }).length > 0;
  return Boolean(comp.cut) && moved.length === layers.length && isScene;
}

export const precomposing = {
  precompose(given: Layer[], name?: string, { pictures = false } = {}): Layer | null {
    const { project } = App;
    const moved = Project.withCompanions(given);
    const [top] = moved;
    if (!top) return null;
    const isFigure = isCharacterOpen();
    const { comp } = project;
    const isWholePart = !pictures && isEverything(moved);
    const cutAsBefore = cutLike(moved);
    if (!isWholePart) makeWholeInside(moved);
    cutLinks(new Set(moved));
    const start = isWholePart ? 0 : Math.min(...moved.map((layer) => layer.start));
    const end = Math.max(isWholePart ? durationBeforeCut(comp) : 0, ...moved.map(Project.layerEnd));
    const id = Project.createComp({
      name: name || `Pre-comp ${project.nextCompId}`,
      duration: Math.max(MIN_DURATION, end - start),
    });
    const inner = Project.getCompData(id) as CompData;
    carryRows(moved, comp, inner.comp);
    if (isWholePart) Object.assign(inner.comp, { duration: comp.duration, cut: { ...comp.cut } });
    const before = project.layers;
    const index = before.indexOf(top);
    project.layers = project.layers.filter((layer) => !moved.includes(layer));
    for (const layer of moved) {
      layer.start = util.exactTime(layer.start - start);
      Anim.shiftKeys(layer, -start);
    }
    inner.layers.push(...moved);
    const host = hostLayer(inner, start, end);
    project.layers.splice(index, 0, host);
    if (isFigure) for (const part of [...moved, host]) part.figurePart = true;
    const move = { moved, inner, host, before, copy: copyFunctionFor(inner, host) };
    refs.each((def) => def.nest?.(move));
    // This comes last, because until here the time 0 inside is the new layer's start.
    cutAsBefore(host);
    Tracks.normalize();
    Tracks.normalize(inner.layers, inner.comp);
    App.setSelection([host.id]);
    App.emit("comps:changed");
    changedStructure();
    return host;
  },
} satisfies Partial<ProjectApi>;
