import { type Ordered, OrderedList } from "../core/ordered";
import type { CompData, Composition, Layer } from "../core/records";
import { util } from "../core/util";

/** What an id stands for: "layer", "comp", "media", "block" or a kind that a feature adds. */
export type RefKind = "layer" | "comp" | "media" | "block" | (string & {});

/**
 * How a reference to a layer lives on when the layer that holds it is pasted without its target. Most stay within
 * the composition that they come from and go elsewhere.
 * - together: it goes in any case, as the target knows its partner too.
 * - anywhere: it stays, as the target may stand in another composition.
 * - namesake: the same, unless the new composition has a layer of the target's type and name.
 */
export type RefTie = "together" | "anywhere" | "namesake";

/** Answers the id to store instead, or null when the reference must go because its target is not there. */
export type RefVisitor = (kind: RefKind, id: string, tie?: RefTie) => string | null;

/** Where a feature keeps ids inside layers. */
export interface RefDef extends Ordered {
  /** Passes every id that the layer's record names to `ref` and stores the answer. */
  visit(layer: Layer, ref: RefVisitor): void;
  /** The layer's own picture and sound are not made from these media, and need not load again with them. */
  aside?: boolean;
  /** The same for the settings of a composition. */
  visitComp?(comp: Composition, ref: RefVisitor): void;
  /**
   * Passes every id that the record itself defines and that must be unique to `renew`, which answers a
   * fresh one made of the prefix. References to it are then carried over by `visit`.
   */
  renew?(layer: Layer, renew: (kind: RefKind, id: string, prefix: string) => string): void;
  /**
   * Puts right what only all layers that were copied together tell. A piece of a cut clip stays part of all that its
   * source belongs to.
   */
  tidy?(copies: readonly Layer[], pieces: ReadonlySet<Layer>): void;
  /** For lists of layers: `more` answers the copy that has come beside a layer and belongs to the list as well. */
  spread?(layer: Layer, more: (id: string) => string | undefined): void;
  /** Layers have gone into a composition of their own: the picture stays as it was. */
  nest?(move: NestedLayers): void;
}

/** Layers that have moved from the open composition into a new one. */
export interface NestedLayers {
  moved: readonly Layer[];
  inner: CompData;
  /** Shows the new composition in their place. */
  host: Layer;
  /** The layers of the open composition as they were. */
  before: readonly Layer[];
  /** Puts a copy of a layer on top of the new composition, or right above its host, where and when it was seen. */
  copy(layer: Layer, where: "inside" | "outside"): Layer;
}

/** The one registry of references: copying, merging, pasting and "is it in use" all walk it. */
export const refs = new OrderedList<RefDef>("Tham chiếu");

/** What becomes of the ids of each kind; kinds that are not named stay. */
export type RefMaps = Partial<Record<RefKind, (id: string, tie?: RefTie) => string | null>>;

const visitorOf =
  (maps: RefMaps): RefVisitor =>
  (kind, id, tie) => {
    const map = maps[kind];
    return map ? map(id, tie) : id;
  };

/** Points the references inside the layers at new targets. */
export function remapRefs(layers: readonly Layer[], maps: RefMaps): void {
  const ref = visitorOf(maps);
  for (const layer of layers) refs.each((def) => def.visit(layer, ref));
}

/** Points the references in a composition's settings at new targets. */
function remapCompRefs(comp: Composition, maps: RefMaps): void {
  refs.each((def) => def.visitComp?.(comp, visitorOf(maps)));
}

/** Gives the layers' own ids (keyframes, for one) fresh values, so that copies don't act on their originals. */
function renewIds(layers: readonly Layer[]): void {
  const fresh = new Map<RefKind, Map<string, string>>();
  const renew = (kind: RefKind, id: string, prefix: string): string => {
    const ids = fresh.get(kind) ?? new Map<string, string>();
    const next = ids.get(id) ?? newId(prefix);
    fresh.set(kind, ids.set(id, next));
    return next;
  };
  for (const layer of layers) refs.each((def) => def.renew?.(layer, renew));
  if (!fresh.size) return;
  const maps = [...fresh].map(([kind, ids]) => [kind, (id: string) => ids.get(id) ?? id]);
  remapRefs(layers, Object.fromEntries(maps));
}

/** Layers of one composition that were copied, and their new ids by those of their sources. */
export interface CopiedLayers {
  layers: readonly Layer[];
  ids: ReadonlyMap<string, string>;
  /** When the composition was copied with them. */
  comp?: Composition;
}

/**
 * Makes copies independent of their sources: their own ids are fresh, and references among them lead to the copies.
 * `outside` tells what becomes of all others.
 */
export function relateCopies(groups: readonly CopiedLayers[], outside: RefMaps, piece = false): void {
  const everyone = groups.flatMap(({ layers }) => layers);
  // Older files may hold one id in two compositions: the own one comes first.
  const anywhere = (id: string) => groups.find(({ ids }) => ids.has(id))?.ids.get(id);
  renewIds(everyone);
  for (const { layers, ids, comp } of groups) {
    const layer: RefMaps["layer"] = (id, tie) =>
      ids.get(id) ?? anywhere(id) ?? (outside.layer ? outside.layer(id, tie) : id);
    const maps = { ...outside, layer };
    remapRefs(layers, maps);
    if (comp) remapCompRefs(comp, maps);
  }
  const pieces = new Set(piece ? groups[0]?.layers : []);
  refs.each((def) => def.tidy?.(everyone, pieces));
}

/** An id that also differs from those of earlier sessions, whose running numbers began at 1 as well. */
export function newId(prefix: string): string {
  return util.uid(prefix) + Math.random().toString(36).slice(2, 8);
}

/**
 * For the layers of one composition read from a file: a keyframe whose id was met before gets a fresh one.
 * Older files hold such twins, and selecting or deleting one would hit the other.
 */
export function separateKeyIds(layers: readonly Layer[]): void {
  const met = new Set<string>();
  for (const layer of layers) {
    for (const key of Object.values(layer.keys).flat()) {
      if (!key.id || met.has(key.id)) key.id = newId("k");
      met.add(key.id);
    }
  }
}

/** All ids of one kind that the layer names in any of its fields. */
export function namedBy(layer: Layer, kind: RefKind): Set<string> {
  const ids = new Set<string>();
  const look: RefVisitor = (found, id) => {
    if (found === kind) ids.add(id);
    return id;
  };
  refs.each((def) => def.visit(layer, look));
  return ids;
}

refs.add({
  id: "keys",
  visit() {},
  renew(layer) {
    for (const key of Object.values(layer.keys).flat()) key.id = newId("k");
  },
});

refs.add({
  id: "parent",
  visit(layer, ref) {
    if (layer.parent) layer.parent = ref("layer", layer.parent);
  },
});

refs.add({
  id: "matte",
  visit(layer, ref) {
    if (!layer.matte) return;
    const src = ref("layer", layer.matte.src);
    if (src) layer.matte.src = src;
    else delete layer.matte;
  },
});

refs.add({
  id: "source",
  visit({ data }, ref) {
    if (data.mediaId) data.mediaId = ref("media", data.mediaId) ?? undefined;
    if (data.compId) data.compId = ref("comp", data.compId) ?? undefined;
  },
});

refs.add({
  id: "switch-owner",
  visit() {},
  visitComp(comp, ref) {
    if (comp.swOf) comp.swOf = ref("layer", comp.swOf) ?? undefined;
  },
});
