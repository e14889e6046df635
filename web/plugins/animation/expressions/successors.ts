import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { isSameName, nameKey } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { leadersOf } from "../../../model/refs";
import type { NamingCall } from "./naming-calls";

/** The layers before an edit, by their ids, with the names that they had then. */
export type LayersBefore = ReadonlyMap<string, { name: string; layer: Layer }>;

/** What expressions still need of a layer after its deletion. */
interface DeletedLayer {
  name: string;
  /** The layer's place in its figure, as returned by `chainOf`. */
  chain: readonly string[];
}

const clipOf = ({ id, pieceOf = id }: Layer): string => pieceOf;

export const noteLayers = (): LayersBefore =>
  new Map(Project.allLayers().map((layer) => [layer.id, { name: layer.name, layer }]));

/** A call in the text of an expression, such as `layer("Đầu")`, that names a deleted layer. */
export interface LostCall {
  call: NamingCall;
  /** Id of the deleted layer. */
  id: string;
  /** The layer with the expression. */
  follower: Layer;
  /** The layers among which the call searches for its layer. */
  searchedLayers: readonly Layer[];
  /** Makes the call refer to the given layer instead of the deleted one. */
  follow(layer: Layer): void;
}

/** The layer to which a call in an expression refers, such as `layer("Đầu")`. */
export interface Reference {
  /** Undefined if the call leads to no layer. */
  id?: string;
  /** If the layer has replaced a deleted one in this call: id of the deleted layer. */
  deleted?: string;
}

/**
 * The layers that were deleted since the project was opened although expressions name them, by their ids. The one that
 * was deleted last comes last.
 */
const deletedLayers = new Map<string, DeletedLayer>();

/** Maps the id of a deleted layer to that of the layer that expressions use instead. */
const replacements = new Map<string, string>();

/** The project to which `deletedLayers` and `replacements` belong. */
let projectOfReplacements: symbol | undefined;

/** Notes which layers the expressions of the project use instead of deleted ones. */
export function noteReplacements(references: readonly Reference[]): void {
  if (projectOfReplacements !== App.project.mark) {
    deletedLayers.clear();
    replacements.clear();
  }
  projectOfReplacements = App.project.mark;
  for (const { id, deleted } of references) if (id && deleted) replacements.set(deleted, id);
  // After an undo, expressions may refer to a deleted layer itself again, because it has returned or its replacement
  // is gone.
  for (const { id } of references) if (id) replacements.delete(id);
}

/**
 * Returns the id of the layer that expressions now use instead of the layer `id`, or `id` itself if nothing has
 * replaced this layer. If the layer only exists in a hidden copy that a cut has kept, the layer from which it was
 * copied counts.
 */
function idNow(id: string): string {
  const layer = App.findLayer(id);
  const next = replacements.get(id) ?? (layer?.rt.dormant ? layer.origin : undefined);
  return next === undefined ? id : idNow(next);
}

/**
 * Returns the name of the deleted layer to which the call referred. If the call contains a number instead of a name,
 * this is the name that the layer had before its deletion.
 */
export const lostName = ({ call: { nameOrNumber }, id }: LostCall): string | undefined =>
  typeof nameOrNumber === "number" ? deletedLayers.get(idNow(id))?.name : nameOrNumber;

/** Whether the call contains a name or number. `amplitude()` refers to a loudness layer without one. */
const hasName = ({ call }: LostCall): boolean => call.nameOrNumber !== undefined;

/** Returns the id of the deleted clip to which the call referred. All pieces of a cut clip share this id. */
function clipOfLost({ id }: LostCall): string {
  const layerId = idNow(id);
  return deletedLayers.get(layerId)?.chain[0] ?? layerId;
}

/**
 * Returns the layer that other expressions already use instead of the deleted one, if this call can refer to it too.
 */
function knownReplacement({ call, id, searchedLayers }: LostCall): Layer | undefined {
  const layer = App.findLayer(idNow(id));
  if (!layer || layer.rt.dormant) return undefined;
  // A sound may also be in another composition. But if the deleted sound still exists in a hidden copy, it was
  // removed by cutting a scene. Each part of the scene then has its own sounds, and those of the other part don't
  // count.
  const mayBeElsewhere = call.kind === "amplitude" && !App.findLayer(id);
  return mayBeElsewhere || searchedLayers.includes(layer) ? layer : undefined;
}

/**
 * Returns the ids of the clips that move the layer: its own clip, then its parent or skeleton, then the parent of
 * that one, and so on. The groups of a shape layer may be attached to a skeleton too.
 */
function chainOf(layer: Layer): string[] {
  const cur = Project.getCompData(Project.compIdOf(layer.id));
  return Renderer.within({ cur }, () => {
    const carriers = Renderer.carriersOf(layer, layer.start);
    const chain = [layer, ...carriers, ...(App.Skeleton?.skeletonsOf(layer) ?? [])];
    return [...new Set(chain.map(clipOf))];
  });
}

/** Returns what `chainOf` has returned for the layer before it was deleted. */
function chainOfDeleted(layer: Layer): string[] {
  const parents = [App.findLayer(layer.parent ?? ""), ...(App.Skeleton?.skeletonsOf(layer) ?? [])];
  return [clipOf(layer), ...parents.flatMap((parent) => (parent ? chainOf(parent) : []))];
}

/**
 * Whether layers with these chains are parts of one figure: one is attached to the other, or the parent of one layer also
 * moves the other.
 */
function areInOneFigure(some: readonly string[], others: readonly string[]): boolean {
  const placeIn = ([layer, parent = layer]: readonly string[]) => parent!;
  return some.includes(placeIn(others)) || others.includes(placeIn(some));
}

/** Calls `find` only once for each key. */
function remembering<K, V extends object | string>(find: (key: K) => V): (key: K) => V {
  const found = new Map<K, V>();
  return (key) => {
    const value = found.get(key) ?? find(key);
    found.set(key, value);
    return value;
  };
}

/**
 * Users replace layers: they draw a better head, or record a voice again, and delete the old layer before or
 * afterwards. Finds the new layers at the end of an edit, so that expressions that used the old layers use the new ones.
 */
class Successors {
  readonly #layers = Project.allLayers();
  /** The layers by their names. */
  readonly #named = remembering((_key: string): Layer[] => []);
  /** The ids of the layers that a layer follows by expressions or links. */
  readonly #leadersOf = remembering(leadersOf);
  readonly #chainOf = remembering(chainOf);
  readonly #clipOf = remembering(clipOfLost);
  /** Ids of the clips that were deleted in earlier edits and are still named by expressions. */
  readonly #deletedEarlier: ReadonlySet<string>;
  /** What `#findNewSounds` has found. */
  #newSounds?: ReadonlyMap<string, Layer>;

  constructor(
    private readonly calls: readonly LostCall[],
    private readonly before: LayersBefore,
  ) {
    for (const layer of this.#layers) this.#named(nameKey(layer.name)).push(layer);
    const old = calls.filter(({ id, follower }) => !before.has(id) && before.has(follower.id));
    this.#deletedEarlier = new Set(old.map(this.#clipOf));
  }

  #areAttached = (one: Layer, other: Layer): boolean =>
    areInOneFigure(this.#chainOf(one), this.#chainOf(other));

  /** Whether the layer follows the one with the id `leader`, directly or over further layers. */
  #isFollowing(layer: Layer, leader: string, seen = new Set<Layer>()): boolean {
    if (seen.has(layer)) return false;
    seen.add(layer);
    const leaders = this.#leadersOf(layer);
    const isFollowing = (id: string) => {
      const next = App.findLayer(id);
      return next !== null && this.#isFollowing(next, leader, seen);
    };
    return leaders.has(leader) || [...leaders].some(isFollowing);
  }

  /** Returns the layers with the name of the deleted one, to which the call could refer instead. */
  readonly #namesakesOf = remembering((lost: LostCall): Layer[] => {
    if (!hasName(lost)) return [];
    const isSound = lost.call.kind === "amplitude";
    const namesakes = this.#named(nameKey(lostName(lost) ?? ""));
    const layers = isSound ? namesakes.filter((one) => App.Amplitude?.isAmplitude(one)) : namesakes;
    const searched = layers.filter((layer) => lost.searchedLayers.includes(layer));
    // If the searched composition has no sound with this name, `amplitude` finds one in another composition.
    return isSound && !searched.length ? layers : searched;
  });

  /** Whether the user has added the layer in this edit, or given it its name. */
  #isNew({ id, name, origin }: Layer): boolean {
    const old = this.before.get(id);
    return old ? !isSameName(old.name, name) : !origin;
  }

  /**
   * Whether `layer` is clearly meant as the replacement of the deleted layer, although it isn't attached to the layer
   * with the expression (`follower`). It must not be part of another figure, no other figure may use it, and no call
   * may need it instead of another deleted layer.
   */
  #isClearlyMeant(layer: Layer, lost: LostCall): boolean {
    const { follower } = lost;
    const clip = this.#clipOf(lost);
    return (
      (this.#isNew(layer) || !this.#deletedEarlier.has(clip)) &&
      this.#chainOf(layer).length === 1 &&
      this.calls.every((one) => this.#clipOf(one) === clip || !this.#namesakesOf(one).includes(layer)) &&
      this.#layers.every((one) => !this.#leadersOf(one).has(layer.id) || this.#areAttached(one, follower))
    );
  }

  /** Returns the loudness layers that nothing uses or waits for, the newest first. */
  #unusedSounds(): Layer[] {
    const leaders = this.#layers.flatMap((layer) => [...this.#leadersOf(layer)]);
    const used = new Set(leaders.flatMap((id) => App.findLayer(id) ?? []).map(clipOf));
    return this.#layers
      .filter((layer) => App.Amplitude?.isAmplitude(layer) && !used.has(clipOf(layer)))
      .filter((layer) => !this.calls.some((lost) => this.#namesakesOf(lost).includes(layer)))
      .sort((a, b) => Project.idNum(b.id) - Project.idNum(a.id));
  }

  /**
   * Finds new loudness layers for calls of `amplitude` without a name. Returns them by the ids of the deleted ones. Only
   * a layer that was made after the deleted one can be a new recording of it. Each one replaces a single deleted layer,
   * which is the one that was deleted last.
   */
  #findNewSounds(): ReadonlyMap<string, Layer> {
    const found = new Map<string, Layer>();
    const isAdded = ({ id, origin }: Layer) => !this.before.has(id) && !origin;
    const isAnyAdded = this.#layers.some(isAdded);
    const lostCalls = this.calls.filter(
      (lost) => !hasName(lost) && (isAnyAdded || this.before.has(lost.id)) && !knownReplacement(lost),
    );
    if (!lostCalls.length) return found;
    const unused = this.#unusedSounds();
    const deletionOrder = [...deletedLayers.keys()];
    const deletedAt = ({ id }: LostCall) => deletionOrder.indexOf(id);
    lostCalls.sort((a, b) => deletedAt(b) - deletedAt(a) || Project.idNum(b.id) - Project.idNum(a.id));
    const canReplace = (one: Layer, lost: LostCall) =>
      lost.searchedLayers.includes(one) &&
      Project.idNum(clipOf(one)) > Project.idNum(this.#clipOf(lost)) &&
      (this.before.has(lost.id) || isAdded(one));
    const hasOldName = (one: Layer, lost: LostCall) => isSameName(one.name, deletedLayers.get(lost.id)?.name);
    // Recordings with the old names come first, so that two figures don't exchange their voices.
    for (const fits of [hasOldName, () => true]) {
      for (const lost of lostCalls) {
        const layer = found.has(lost.id)
          ? undefined
          : unused.find((one) => canReplace(one, lost) && fits(one, lost));
        if (!layer) continue;
        found.set(lost.id, layer);
        unused.splice(unused.indexOf(layer), 1);
      }
    }
    return found;
  }

  /** Returns the layer that replaces the deleted one to which the call referred. */
  of(lost: LostCall): Layer | undefined {
    if (!hasName(lost)) {
      this.#newSounds ??= this.#findNewSounds();
      return knownReplacement(lost) ?? this.#newSounds.get(lost.id);
    }
    const layers = this.#namesakesOf(lost)
      .filter((layer) => !this.#isFollowing(layer, lost.id))
      .sort((a, b) => Project.idNum(b.id) - Project.idNum(a.id));
    const [newest] = layers;
    const isOnly = newest && layers.every((layer) => isPiece(layer, newest));
    return (
      knownReplacement(lost) ??
      layers.find((layer) => this.#areAttached(layer, lost.follower)) ??
      // A speech balloon may follow a head without being attached to the figure. The new head then tells by its own place
      // which one it replaces.
      layers.find((layer) => areInOneFigure(this.#chainOf(layer), deletedLayers.get(lost.id)?.chain ?? [])) ??
      (isOnly && this.#isClearlyMeant(newest, lost) ? newest : undefined)
    );
  }
}

/** Ids of the layers that could already have replaced deleted ones before the edit. The keys are those of `keyOf`. */
let replacementsBefore: ReadonlyMap<string, string | undefined> = new Map();

const keyOf = ({ follower, id }: LostCall): string => `${follower.id} ${id}`;

/** Call this before an edit, with all calls in expressions that name deleted layers. */
export function noteLostCalls(calls: readonly LostCall[]): void {
  const successors = calls.length ? new Successors(calls, noteLayers()) : null;
  replacementsBefore = new Map(calls.map((lost) => [keyOf(lost), successors?.of(lost)?.id]));
}

/**
 * Finds new layers for calls that name deleted ones, and makes the calls refer to them. A layer that could already
 * have replaced the deleted one before the edit is left out: a finished figure mustn't change while the user works on
 * something else.
 */
export function replaceDeletedLayers(calls: readonly LostCall[], before: LayersBefore): void {
  if (!calls.length) return;
  const deletedNow = new Set(calls.map(({ id }) => id).filter((id) => before.has(id)));
  for (const id of [...deletedNow].sort((a, b) => Project.idNum(a) - Project.idNum(b))) {
    // A layer may have returned since it was deleted for the first time. Its last deletion counts.
    deletedLayers.delete(id);
    const { name, layer } = before.get(id)!;
    deletedLayers.set(id, { name, chain: chainOfDeleted(layer) });
  }
  const successors = new Successors(calls, before);
  for (const lost of calls) {
    const layer = successors.of(lost);
    if (layer && layer.id !== replacementsBefore.get(keyOf(lost))) lost.follow(layer);
  }
}
