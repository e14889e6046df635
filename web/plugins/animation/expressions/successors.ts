import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { isSameName } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { eachClipOnce, isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { leadersOf } from "../../../model/refs";
import type { NamingCall } from "./naming-calls";

/** The layers of the project before an edit. */
export interface LayersBefore {
  comps: readonly CompData[];
  /** The names of the layers, by their ids. */
  names: ReadonlyMap<string, string>;
}

export function noteLayers(): LayersBefore {
  const comps = [...App.project.comps.values()].map(({ comp, layers }) => ({ comp, layers: [...layers] }));
  return { comps, names: new Map(comps.flatMap(({ layers }) => layers.map(({ id, name }) => [id, name]))) };
}

/** A call in an expression that names a deleted layer. */
export interface LostCall {
  call: NamingCall;
  /** Id of the deleted layer. */
  id: string;
  /** The layer with the expression. */
  follower: Layer;
  /** The layers among which the call looks for the one that it names. */
  searchedLayers: readonly Layer[];
  /** Lets the call refer to the given layer from now on. */
  follow(layer: Layer): void;
}

/**
 * The layers that were deleted since the project was opened, by their ids, in the order of their deletion. Those that
 * an undo has brought back stay in the list.
 */
const deletedLayers = new Map<string, Pick<Layer, "name" | "pieceOf">>();
let projectOfDeletedLayers: symbol | undefined;

function noteDeletedLayers({ comps, names }: LayersBefore): void {
  if (projectOfDeletedLayers !== App.project.mark) deletedLayers.clear();
  projectOfDeletedLayers = App.project.mark;
  const present = new Set(
    [...App.project.comps.values()].flatMap(({ layers }) => layers.map(({ id }) => id)),
  );
  for (const { id, pieceOf } of comps.flatMap(({ layers }) => layers)) {
    if (present.has(id)) continue;
    deletedLayers.delete(id);
    deletedLayers.set(id, { name: names.get(id)!, pieceOf });
  }
}

/** Returns when the layer was deleted, compared with others. Layers deleted before the project was opened come first. */
const deletionOrder = (id: string): number => [...deletedLayers.keys()].indexOf(id);

/** Returns an id that all parts of a deleted clip share. */
const deletedClip = (id: string): string => deletedLayers.get(id)?.pieceOf ?? id;

/** Whether the call could name the layer. */
function fits(layer: Layer, { call: { kind, nameOrNumber }, id, searchedLayers }: LostCall): boolean {
  // If the expression contains the number of the deleted layer, another layer has this number now. So look for the
  // name of the deleted layer instead.
  const name = typeof nameOrNumber === "number" ? deletedLayers.get(id)?.name : nameOrNumber;
  if (kind === "amplitude" && !App.Amplitude?.isAmplitude(layer)) return false;
  if (nameOrNumber === undefined) return searchedLayers.includes(layer);
  // A sound that is called by its name may be in another composition.
  return isSameName(layer.name, name) && (kind === "amplitude" || searchedLayers.includes(layer));
}

/** Returns the layers that move this one when it begins: its parent first, then the layers that move the parent. */
const carriersOf = (layer: Layer, home: CompData | null): Layer[] =>
  home ? Renderer.within({ cur: home }, () => Renderer.carriersOf(layer, layer.start)) : [];

const presentCarriersOf = (layer: Layer): Layer[] =>
  carriersOf(layer, Project.getCompData(Project.compIdOf(layer.id)));

/**
 * Whether two layers with these carriers are beside each other in one figure: one of them hangs directly on a layer on
 * which the other hangs too, at any height.
 */
function areBeside(some: readonly Layer[], others: readonly Layer[]): boolean {
  const isAmong = (parent: Layer | undefined, carriers: readonly Layer[]) =>
    parent !== undefined && carriers.some((carrier) => isPiece(carrier, parent));
  return isAmong(some[0], others) || isAmong(others[0], some);
}

/**
 * Users replace layers: they draw a better head, or record a voice again, and delete the old layer before or
 * afterwards. Finds the new layers at the end of an edit, so that expressions that used the old layers use the new ones.
 */
class Successors {
  readonly #leaders = new Map(Project.allLayers().map((layer) => [layer.id, leadersOf(layer)]));

  constructor(private readonly before: LayersBefore) {}

  /** Whether the layer follows the other one, directly or over further layers. */
  #isFollowing(id: string, leader: string, seen = new Set<string>()): boolean {
    if (seen.has(id)) return false;
    seen.add(id);
    const leaders = [...(this.#leaders.get(id) ?? [])];
    return leaders.includes(leader) || leaders.some((one) => this.#isFollowing(one, leader, seen));
  }

  /** Whether all layers that follow this one already belong to the same figure as `follower`. */
  #isFreeFor(follower: Layer, layer: Layer): boolean {
    const others = Project.allLayers().filter((one) => this.#leaders.get(one.id)?.has(layer.id));
    const carriers = presentCarriersOf(follower);
    return others.every((one) => isPiece(one, follower) || areBeside(presentCarriersOf(one), carriers));
  }

  #canReplace(layer: Layer, lost: LostCall): boolean {
    return (
      fits(layer, lost) && !this.#isFollowing(layer.id, lost.id) && this.#isFreeFor(lost.follower, layer)
    );
  }

  /**
   * Returns the calls that refer to the layer from now on, because the user has added it or given it its name. They all
   * named the same layer: the one that was deleted last. So two new heads go to two figures.
   */
  callsForNew(layer: Layer, all: readonly LostCall[]): LostCall[] {
    // If a layer was deleted before the project was opened, its figure may be finished without it. The new layer may
    // then be meant for another figure, unless no other layer has this name.
    const isWaiting = (lost: LostCall) =>
      deletedLayers.has(lost.id) ||
      !Project.allLayers().some((other) => !isPiece(other, layer) && fits(other, lost));
    const calls = all.filter((lost) => this.#canReplace(layer, lost) && isWaiting(lost));
    const [last] = calls.toSorted((a, b) => deletionOrder(b.id) - deletionOrder(a.id));
    return calls.filter(({ id }) => deletedClip(id) === deletedClip(last!.id));
  }

  /**
   * Returns the layer that replaces a layer that was just deleted: the newest suitable one that the user has added after
   * it. It mustn't hang on another figure.
   */
  existing(lost: LostCall): Layer | undefined {
    const home = this.before.comps.find(({ layers }) => layers.some(({ id }) => id === lost.id));
    const deleted = home?.layers.find(({ id }) => id === lost.id);
    if (!home || !deleted) return undefined;
    const deletedCarriers = carriersOf(deleted, home);
    const isInPlace = (layer: Layer) => {
      const carriers = presentCarriersOf(layer);
      return !carriers.length || areBeside(carriers, deletedCarriers);
    };
    return Project.allLayers()
      .filter(({ id }) => Project.idNum(id) > Project.idNum(lost.id))
      .sort((a, b) => Project.idNum(b.id) - Project.idNum(a.id))
      .find((layer) => this.#canReplace(layer, lost) && isInPlace(layer));
  }
}

/** Returns the layers that the user has added or renamed. Copies that a cut has made aren't new to the user. */
function newlyNamed({ comps, names }: LayersBefore): Layer[] {
  const cutClips = new Set(comps.flatMap(({ layers }) => layers.flatMap(({ pieceOf }) => pieceOf ?? [])));
  const isAdded = ({ origin, pieceOf }: Layer) => !origin && !cutClips.has(pieceOf ?? "");
  const isNew = (layer: Layer) =>
    names.has(layer.id) ? !isSameName(names.get(layer.id), layer.name) : isAdded(layer);
  return eachClipOnce(Project.allLayers().filter(isNew));
}

/** Lets calls that name deleted layers refer to the layers that replace these since the last edit. */
export function replaceDeletedLayers(calls: readonly LostCall[], before: LayersBefore): void {
  noteDeletedLayers(before);
  const added = calls.length ? newlyNamed(before) : [];
  const justDeleted = calls.filter(({ id }) => before.names.has(id));
  if (!added.length && !justDeleted.length) return;
  const successors = new Successors(before);
  const waiting = new Set(calls);
  const follow = (lost: LostCall, layer: Layer) => {
    lost.follow(layer);
    waiting.delete(lost);
  };
  for (const layer of added)
    for (const lost of successors.callsForNew(layer, [...waiting])) follow(lost, layer);
  for (const lost of justDeleted.filter((one) => waiting.has(one))) {
    const layer = successors.existing(lost);
    if (layer) follow(lost, layer);
  }
}
