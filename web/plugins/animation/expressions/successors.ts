import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { isSameName, nameKey } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { leadersOf } from "../../../model/refs";
import type { NamingCall } from "./naming-calls";

/** What must be known of a layer after its deletion. */
interface Remembered {
  name: string;
  /** An id that all pieces of a cut clip share. */
  clip: string;
}

/** The layers as they were before an edit, by their ids. Hidden copies are left out. */
export type LayersBefore = ReadonlyMap<string, Remembered>;

const clipOf = ({ id, pieceOf = id }: Layer): string => pieceOf;

export const noteLayers = (): LayersBefore =>
  new Map(Project.allLayers().map((layer) => [layer.id, { name: layer.name, clip: clipOf(layer) }]));

/** A function call in the text of an expression, which names a deleted layer. */
export interface LostCall {
  call: NamingCall;
  /** Id of the deleted layer. */
  id: string;
  /** The layer with the expression. */
  follower: Layer;
  /** The layers among which the expression looks for the named one. */
  searchedLayers: readonly Layer[];
  /** Makes the expression use the given layer in place of the deleted one. */
  follow(layer: Layer): void;
}

/** The layer to which a function call in an expression refers. */
export interface Reference {
  /** Undefined if the call leads to no layer. */
  id?: string;
  /** If the layer `id` has replaced a deleted one in the expression: the id of the deleted layer. */
  deleted?: string;
}

/**
 * Layers that were deleted since the project was opened although expressions refer to them. The keys are the layers'
 * ids.
 */
const deletedLayers = new Map<string, Remembered>();

/** For the id of each deleted layer that was replaced in expressions: the id of the layer that has replaced it. */
const replacements = new Map<string, string>();

/** The project to which `deletedLayers` and `replacements` belong. */
let notedProject: symbol | undefined;

/** Notes which layers the expressions of the project use instead of deleted ones. */
export function noteReplacements(references: readonly Reference[]): void {
  if (notedProject !== App.project.mark) {
    deletedLayers.clear();
    replacements.clear();
  }
  notedProject = App.project.mark;
  for (const { id, deleted } of references) if (id && deleted) replacements.set(deleted, id);
  // An undo may have brought back a layer, or taken away its replacement. Expressions then name the layer itself.
  for (const { id } of references) if (id) replacements.delete(id);
}

/**
 * Returns the id of the layer that other expressions use instead of the deleted one, or else the same id. If a cut has
 * kept a hidden copy of a layer, this copy stands for the layer.
 */
function latest(id: string): string {
  const layer = App.findLayer(id);
  const next = replacements.get(id) ?? (layer?.rt.dormant ? layer.origin : undefined);
  return next === undefined ? id : latest(next);
}

/**
 * Returns the name of the deleted layer to which a call in an expression has referred. If the call contains a number,
 * another layer has this number now, so this is the last name of the deleted layer.
 */
export const lostName = ({ call: { nameOrNumber }, id }: LostCall): string | undefined =>
  typeof nameOrNumber === "number" ? deletedLayers.get(latest(id))?.name : nameOrNumber;

/** Returns the deleted clip that the call named. If a cut has kept a hidden copy, this stands for the clip. */
function clipOfLost({ id }: LostCall): string {
  const last = latest(id);
  return deletedLayers.get(last)?.clip ?? last;
}

/**
 * Returns the layer that other expressions already use instead of the deleted one; undefined if the call can't refer to
 * it.
 */
function knownReplacement({ call, id, searchedLayers }: LostCall): Layer | undefined {
  const layer = App.findLayer(latest(id));
  if (!layer || layer.rt.dormant) return undefined;
  // Each part of a cut scene has sounds of its own. So a call that comes back doesn't get those of another part.
  const mayBeElsewhere = call.kind === "amplitude" && !App.findLayer(id);
  return mayBeElsewhere || searchedLayers.includes(layer) ? layer : undefined;
}

/**
 * Returns the ids of the clips to which the layer is tied: first its own, then that of its parent or skeleton, then that
 * of what moves this one, and so on. The groups of a shape layer may hang on a skeleton too.
 */
function chainOf(layer: Layer): string[] {
  const cur = Project.getCompData(Project.compIdOf(layer.id));
  return Renderer.within({ cur }, () => {
    const carriers = Renderer.carriersOf(layer, layer.start);
    const chain = [layer, ...carriers, ...(App.Skeleton?.skeletonsOf(layer) ?? [])];
    return [...new Set(chain.map(clipOf))];
  });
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
  readonly #leadersOf = remembering(leadersOf);
  readonly #chainOf = remembering(chainOf);
  readonly #clipOf = remembering(clipOfLost);
  /** The deleted clips for which expressions have waited since earlier edits. */
  readonly #longAwaited: ReadonlySet<string>;

  constructor(
    private readonly calls: readonly LostCall[],
    private readonly before: LayersBefore,
  ) {
    for (const layer of this.#layers) this.#named(nameKey(layer.name)).push(layer);
    const old = calls.filter(({ id, follower }) => !before.has(id) && before.has(follower.id));
    this.#longAwaited = new Set(old.map(this.#clipOf));
  }

  /** Whether one of the layers hangs on the other, or hangs directly on a layer on which the other hangs too. */
  #areBeside(one: Layer, other: Layer): boolean {
    const [some, others] = [this.#chainOf(one), this.#chainOf(other)];
    const placeIn = ([layer, parent = layer]: readonly string[]) => parent!;
    return some.includes(placeIn(others)) || others.includes(placeIn(some));
  }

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

  /** Returns the layers with the right name and type to which the call in the expression could refer. */
  readonly #fitting = remembering((lost: LostCall): Layer[] => {
    const { kind, nameOrNumber } = lost.call;
    const isNamed = nameOrNumber !== undefined;
    const namesakes = isNamed ? this.#named(nameKey(lostName(lost) ?? "")) : this.#layers;
    const layers =
      kind === "amplitude" ? namesakes.filter((one) => App.Amplitude?.isAmplitude(one)) : namesakes;
    const searched = layers.filter((layer) => lost.searchedLayers.includes(layer));
    // If there is no sound with this name in the composition, the call finds one in another composition.
    return kind === "amplitude" && isNamed && !searched.length ? layers : searched;
  });

  /** Whether the user has added the layer in this edit, or given it its name. */
  #isNew({ id, name, origin }: Layer): boolean {
    const old = this.before.get(id);
    return old ? !isSameName(old.name, name) : !origin;
  }

  /**
   * Whether the call can only mean `layer`, although `layer` doesn't hang together with the layer that contains the
   * expression: no other figure uses `layer`, and it fits no call for another deleted layer.
   */
  #isClear(layer: Layer, lost: LostCall): boolean {
    const { follower } = lost;
    const clip = this.#clipOf(lost);
    return (
      (this.#isNew(layer) || !this.#longAwaited.has(clip)) &&
      [layer, follower].some((one) => this.#chainOf(one).length === 1) &&
      this.calls.every((one) => this.#clipOf(one) === clip || !this.#fitting(one).includes(layer)) &&
      this.#layers.every((one) => !this.#leadersOf(one).has(layer.id) || this.#areBeside(one, follower))
    );
  }

  /** Returns the layer to which the call refers now that its own layer was deleted. */
  of(lost: LostCall): Layer | undefined {
    const layers = this.#fitting(lost)
      .filter((layer) => !this.#isFollowing(layer, lost.id))
      .sort((a, b) => Project.idNum(b.id) - Project.idNum(a.id));
    const [newest] = layers;
    const isOnly = newest && layers.every((layer) => isPiece(layer, newest));
    return (
      knownReplacement(lost) ??
      layers.find((layer) => this.#areBeside(layer, lost.follower)) ??
      (isOnly && this.#isClear(newest, lost) ? newest : undefined)
    );
  }
}

/** The ids of the layers that calls could have used instead of deleted ones before the edit. */
let foundBefore: ReadonlyMap<string, string | undefined> = new Map();

const keyOf = ({ follower, id }: LostCall): string => `${follower.id} ${id}`;

/** Call this before an edit, with all calls in expressions that name deleted layers. */
export function noteLostCalls(calls: readonly LostCall[]): void {
  const successors = calls.length ? new Successors(calls, noteLayers()) : null;
  foundBefore = new Map(calls.map((lost) => [keyOf(lost), successors?.of(lost)?.id]));
}

/**
 * Lets calls that name deleted layers refer to the layers that replace these. If the edit hasn't changed which layer would
 * do so, the call stays as it is: a finished figure mustn't change while the user works on something else.
 */
export function replaceDeletedLayers(calls: readonly LostCall[], before: LayersBefore): void {
  if (!calls.length) return;
  for (const { id } of calls) if (before.has(id)) deletedLayers.set(id, before.get(id)!);
  const successors = new Successors(calls, before);
  for (const lost of calls) {
    const layer = successors.of(lost);
    if (layer && layer.id !== foundBefore.get(keyOf(lost))) lost.follow(layer);
  }
}
