import { App } from "../core/app";
import { type Ordered, OrderedList } from "../core/ordered";
import type { CompData, Composition, Layer } from "../core/records";
import { util } from "../core/util";
import { unknownLayersIn, willChangeHidden } from "./comp";

/** The kind of thing that an id belongs to. Features may add kinds. */
export type RefKind = "layer" | "comp" | "media" | "block" | (string & {});

/**
 * What happens when a layer is pasted, but another layer to which it refers wasn't copied:
 *
 * - "together": the reference is removed, because the two layers only work together.
 *
 * - "anywhere": the reference stays, because it may lead to a layer in another composition.
 *
 * - "namesake": the reference is changed to a layer with the same name and type, if there is one. Otherwise it stays.
 *
 * - "remembered": the reference stays. It leads to a deleted layer that another layer has replaced. If the user pastes
 *   the deleted layer again, it gets its place back.
 */
export type UncopiedRefRule = "together" | "anywhere" | "namesake" | "remembered";

/**
 * Called with each id to which a layer refers. Returns the id to store instead, or null to remove the reference.
 * `ifUncopied` tells what to do if the layer was copied, but not the thing to which it refers.
 */
export type RefVisitor = (kind: RefKind, id: string, ifUncopied?: UncopiedRefRule) => string | null;

/**
 * Describes where a feature stores ids of other layers, compositions or media inside a layer, so that copying and
 * importing can replace these ids.
 */
export interface RefDef extends Ordered {
  /**
   * Calls `ref` for every id with which the layer refers to something else, such as its parent, and stores the
   * returned id instead.
   */
  visit(layer: Layer, ref: RefVisitor): void;
  /**
   * True if the layer only remembers the ids of some media, but neither shows nor plays them. The layer then needn't
   * be reloaded when these media change.
   */
  aside?: boolean;
  /** Calls `ref` for every id to which the settings of a composition refer, and stores the returned id. */
  visitComp?(comp: Composition, ref: RefVisitor): void;
  /**
   * Gives new ids to things inside the layer, such as its masks. Calls the parameter `renew` with each old id, and
   * stores the new id that it returns.
   */
  renew?(layer: Layer, renew: (kind: RefKind, id: string, prefix: string) => string): void;
  /**
   * Called after layers were copied, to correct data that depends on several of them. `pieces` contains those copies
   * that are the second part of a cut clip.
   */
  tidy?(copies: readonly Layer[], pieces: ReadonlySet<Layer>): void;
  /**
   * For features that store lists of layer ids: adds the copies of listed layers to the list. `copyOf` returns the
   * id of a layer's new copy; undefined if the layer wasn't copied.
   */
  spread?(layer: Layer, copyOf: (id: string) => string | undefined): void;
  /**
   * Called after layers have moved into a new nested composition. Must change what the feature stores in layers, so
   * that they look the same as before.
   */
  nest?(move: NestedLayers): void;
  /** A role that a layer can have for other layers, such as being the head of a character. */
  role?: LayerRole;
}

/**
 * A role that a layer can have for other layers, such as being the head of a character. If a new layer replaces the
 * head, the new layer gets this role.
 */
export interface LayerRole {
  has(layer: Layer): boolean;
  /**
   * Called before another layer replaces `layer`. Takes this role away from `layer`, but keeps the layer in place at
   * time `t`. The returned function gives the role to the new layer, which must already be at its place.
   */
  release(layer: Layer, t: number): (to: Layer) => void;
}

/** Describes layers that have moved from the open composition into a new one. */
export interface NestedLayers {
  moved: readonly Layer[];
  inner: CompData;
  /** The layer that shows the new composition. */
  host: Layer;
  /** All layers that the open composition contained before some of them were moved into the new composition. */
  before: readonly Layer[];
  /**
   * Copies a layer, so that the copy is visible at the same place and time as the original. With "inside", the copy
   * becomes the top layer of the new nested composition. With "outside", it is added to the open composition, right
   * above the layer that shows the nested one.
   */
  copy(layer: Layer, where: "inside" | "outside"): Layer;
}

/**
 * All places where layers refer to something by id. Copying, importing, pasting, and the check whether something is
 * still used rely on this list.
 */
export const refs = new OrderedList<RefDef>("Tham chiếu");

/**
 * Functions that replace ids, one for each kind of id. They return the new id, or null to remove the reference.
 * `ifUncopied` tells what to do if the layer with this id wasn't copied. Ids of kinds without a function stay
 * unchanged.
 */
export type RefMaps = Partial<Record<RefKind, (id: string, ifUncopied?: UncopiedRefRule) => string | null>>;

const visitorOf =
  (maps: RefMaps): RefVisitor =>
  (kind, id, ifUncopied) => {
    const map = maps[kind];
    return map ? map(id, ifUncopied) : id;
  };

/** Replaces the ids to which the layers refer by the ids that `maps` returns. */
export function remapRefs(layers: readonly Layer[], maps: RefMaps): void {
  const ref = visitorOf(maps);
  for (const layer of layers) refs.each((def) => def.visit(layer, ref));
}

/** Updates all ids in the settings of a composition. `maps` returns the new id for each old one. */
function remapCompRefs(comp: Composition, maps: RefMaps): void {
  refs.each((def) => def.visitComp?.(comp, visitorOf(maps)));
}

/** Replaces the ids that are defined inside the layers, such as ids of keyframes and masks, by new ones. */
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

/** Copied layers of one composition. `ids` maps the ids of the original layers to those of the copies. */
export interface CopiedLayers {
  layers: readonly Layer[];
  ids: ReadonlyMap<string, string>;
  /** Settings of the composition, if the whole composition was copied and not only some layers. */
  comp?: Composition;
}

/**
 * Makes copied layers independent of their originals: they get new ids for their keyframes, masks and so on, and
 * refer to each other instead of the originals. `outside` returns the new ids for references to anything that wasn't
 * copied. `piece` is true if the copies are the second part of a cut clip.
 */
export function relateCopies(groups: readonly CopiedLayers[], outside: RefMaps, piece = false): void {
  const allCopies = groups.flatMap(({ layers }) => layers);
  // Older files may contain the same layer id in two compositions. So a referenced layer is first looked up among the
  // copies from the composition of the layer that refers to it (`ids`), and only then among all copies. If it wasn't
  // copied, `outside.layer` returns the new id.
  const copyAnywhere = (id: string) => groups.find(({ ids }) => ids.has(id))?.ids.get(id);
  renewIds(allCopies);
  for (const { layers, ids, comp } of groups) {
    const layer: RefMaps["layer"] = (id, ifUncopied) =>
      ids.get(id) ?? copyAnywhere(id) ?? (outside.layer ? outside.layer(id, ifUncopied) : id);
    const maps = { ...outside, layer };
    remapRefs(layers, maps);
    if (comp) remapCompRefs(comp, maps);
  }
  const pieces = new Set(piece ? groups[0]?.layers : []);
  refs.each((def) => def.tidy?.(allCopies, pieces));
}

/** Creates a unique id. The random part is needed because the running numbers start again in each session. */
export function newId(prefix: string): string {
  return util.uid(prefix) + Math.random().toString(36).slice(2, 8);
}

/**
 * Gives new ids to keyframes whose id exists twice in a composition. Older files contain such keyframes, and
 * selecting or deleting one would also affect the other.
 */
export function separateKeyIds(layers: readonly Layer[]): void {
  const usedIds = new Set<string>();
  for (const layer of layers) {
    for (const key of Object.values(layer.keys).flat()) {
      if (!key.id || usedIds.has(key.id)) key.id = newId("k");
      usedIds.add(key.id);
    }
  }
}

interface PassOptions {
  /**
   * Whether references lead to the new layers although the old ones still exist. Used if the old layers will be deleted
   * or hidden, or have moved to another composition.
   */
  instead?: boolean;
  /**
   * Whether the new layers are copies of deleted ones. Expressions and switch layers may remember a deleted layer, to
   * use it again if it returns. This option keeps the ids that they remember.
   */
  copied?: boolean;
  /** The layers whose references change. Default: all layers of the project. */
  among?: ReadonlySet<Layer>;
}

/** Maps ids of old layers to those of the layers that replace them. */
type NewLayerIds = ReadonlyMap<string, string>;

/**
 * Returns a function that converts the layer ids to which the layers of one composition refer: the id of an old layer
 * becomes that of the layer that replaces it. `ids`: ids of all layers in this composition. `copied`: see
 * `PassOptions`.
 */
function newLayerIdIn(ids: ReadonlySet<string>, newLayerIds: NewLayerIds, copied: boolean) {
  return (id: string, ifUncopied?: UncopiedRefRule): string => {
    const next = copied && ifUncopied === "remembered" ? undefined : newLayerIds.get(id);
    // References of the kind "together", such as that to a parent, only work within one composition. Others, such as
    // those in expressions, may lead to a new layer in another composition. But older files may contain the same id in
    // two compositions. If this composition has a layer with the id `id`, the reference means this layer and stays.
    const mayLeaveComp = ifUncopied !== undefined && ifUncopied !== "together";
    return next && (ids.has(next) || (mayLeaveComp && !ids.has(id))) ? next : id;
  };
}

/**
 * Call this when new layers take the place of old ones, for example after a copy, a cut or a conversion. `newLayerIds`
 * maps the ids of the old layers to those of the new ones, which must already be in their composition. Everything in
 * the project that refers to an old layer then refers to the new one.
 *
 * If an old layer still exists beside the new one, references to it stay, and lists that contain it get the new layer
 * in addition. With `instead`, all references change to the new layer.
 *
 * A layer may jump when its parent is replaced. Use `replaceLayers` of `model/project/carriers` to keep it in place.
 */
export function passRefsOn(
  newLayerIds: NewLayerIds,
  { instead = false, copied = false, among }: PassOptions = {},
): void {
  const all = [...App.project.comps.values()];
  all.forEach(willChangeHidden);
  const comps = all.map((data) => ({
    comp: data.comp,
    layers: [...data.layers, ...unknownLayersIn(data.comp)],
    ids: new Set(data.layers.map(({ id }) => id)),
  }));
  const exists = (id: string) => comps.some(({ ids }) => ids.has(id));
  const replaced = new Map([...newLayerIds].filter(([old]) => instead || !exists(old)));
  const isBeside = ([old, next]: [string, string]) => comps.some(({ ids }) => ids.has(old) && ids.has(next));
  const besideOld = new Map([...newLayerIds].filter(([old]) => !replaced.has(old)).filter(isBeside));
  const oldAndNew = new Set([...besideOld].flat());
  for (const { comp, layers, ids } of comps) {
    const users = among ? layers.filter((layer) => among.has(layer)) : layers;
    const newLayerBeside = (id: string) =>
      ids.has(id) && !ids.has(besideOld.get(id)!) ? undefined : besideOld.get(id);
    // Lists that contain an old layer get the new one too. Lists in the old and new layers themselves stay unchanged:
    // layers that were copied together already refer to each other.
    for (const layer of besideOld.size ? users.filter(({ id }) => !oldAndNew.has(id)) : [])
      refs.each((def) => def.spread?.(layer, newLayerBeside));
    if (!replaced.size) continue;
    const maps = { layer: newLayerIdIn(ids, replaced, copied) };
    remapRefs(users, maps);
    if (!among) remapCompRefs(comp, maps);
  }
}

/** Returns all ids of one kind, such as media ids, to which the layer refers. */
export function namedBy(layer: Layer, kind: RefKind): Set<string> {
  const ids = new Set<string>();
  const collect: RefVisitor = (found, id) => {
    if (found === kind) ids.add(id);
    return id;
  };
  refs.each((def) => def.visit(layer, collect));
  return ids;
}

/**
 * Returns the ids of the layers without which this one would move or look differently, such as its parent, its path
 * or the sound that it follows. Layers that are only influenced by this one are left out.
 */
export function requiredLayerIds(layer: Layer): Set<string> {
  const ids = new Set<string>();
  const collect: RefVisitor = (kind, id, ifUncopied) => {
    // The rule `ifUncopied` also tells what a reference is for. "anywhere" stands for layers that this one only
    // influences, and "remembered" for deleted layers that were replaced. This layer needs neither.
    if (kind === "layer" && ifUncopied !== "anywhere" && ifUncopied !== "remembered") ids.add(id);
    return id;
  };
  refs.each((def) => def.spread ?? def.visit(layer, collect));
  return ids;
}

/**
 * Returns the ids of the layers that this one follows although it isn't attached to them: those that its expressions
 * name, and the sounds that drive it.
 */
export function leadersOf(layer: Layer): Set<string> {
  const ids = new Set<string>();
  const collect: RefVisitor = (_, id, ifUncopied) => {
    // The rule "namesake" is only used for references in expressions and references to sounds.
    if (ifUncopied === "namesake") ids.add(id);
    return id;
  };
  refs.each((def) => def.visit(layer, collect));
  return ids;
}

refs.add({
  id: "keys",
  visit() {},
  renew(layer) {
    for (const key of Object.values(layer.keys).flat()) key.id = newId("k");
  },
});

/**
 * Returns the new id for a reference from `layer` to another layer, such as its parent. Returns null if the new id is
 * that of `layer` itself.
 */
function idOfOther(layer: Layer, id: string, ref: RefVisitor): string | null {
  const next = ref("layer", id);
  // If the layers come from another project, they have already got new ids here. By chance, the new id of `layer` may
  // equal the old id of its parent. So an id that `ref` returns unchanged means the parent, not `layer`.
  return next !== id && next === layer.id ? null : next;
}

refs.add({
  id: "parent",
  visit(layer, ref) {
    if (layer.parent) layer.parent = idOfOther(layer, layer.parent, ref);
  },
});

refs.add({
  id: "matte",
  visit(layer, ref) {
    if (!layer.matte) return;
    const src = idOfOther(layer, layer.matte.src, ref);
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

refs.add({
  id: "whole",
  visit() {},
  visitComp({ cut }, ref) {
    if (cut?.whole) cut.whole = ref("comp", cut.whole) ?? undefined;
  },
});
