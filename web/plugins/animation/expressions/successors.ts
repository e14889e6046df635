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
  /** Includes hidden copies. */
  comps: readonly CompData[];
  /** The names of the layers that users know, by their ids. */
  names: ReadonlyMap<string, string>;
}

export function noteLayers(): LayersBefore {
  const comps = [...App.project.comps.values()].map(({ comp, layers }) => ({ comp, layers: [...layers] }));
  return { comps, names: new Map(Project.allLayers().map(({ id, name }) => [id, name])) };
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

/** Returns the ids of the layers that move this one when it begins: its parent first, then what moves the parent. */
const carriersIn = (home: CompData, layer: Layer): string[] =>
  Renderer.within({ cur: home }, () => Renderer.carriersOf(layer, layer.start)).map(({ id }) => id);

function carriersOf(layer: Layer): string[] {
  const home = Project.getCompData(Project.compIdOf(layer.id));
  return home ? carriersIn(home, layer) : [];
}

/**
 * Whether two layers with these carriers are beside each other in one figure: one of them hangs directly on a layer on
 * which the other hangs too, at any height.
 */
function areBeside(some: readonly string[], others: readonly string[]): boolean {
  const clipOf = (id: string | undefined) => App.findLayer(id ?? "")?.pieceOf ?? id;
  const isAmong = (parent: string | undefined, carriers: readonly string[]) =>
    parent !== undefined && carriers.some((carrier) => clipOf(carrier) === clipOf(parent));
  return isAmong(some[0], others) || isAmong(others[0], some);
}

interface DeletedLayer {
  name: string;
  /** An id that all parts of a cut clip share. */
  clip: string;
  /** Ids of the layers that moved the deleted one. */
  carriers: readonly string[];
}

/**
 * The layers that were deleted since the project was opened although expressions name them, by their ids, in the order
 * of their deletion. Those that an undo has brought back stay in the list.
 */
const deletedLayers = new Map<string, DeletedLayer>();

/** Ids of the layers that have replaced deleted ones in expressions, by the ids of the deleted ones. */
const replacements = new Map<string, string>();

let notedProject: symbol | undefined;

function forgetOtherProjects(): void {
  if (notedProject === App.project.mark) return;
  notedProject = App.project.mark;
  deletedLayers.clear();
  replacements.clear();
}

/** Notes that expressions use the layer `id` instead of a deleted one. */
export function noteReplacement(deleted: string, id: string): void {
  forgetOtherProjects();
  replacements.set(deleted, id);
}

/** Returns the layer that has replaced the deleted one in other expressions, if the call can name it. */
function knownReplacement({ call, id, searchedLayers }: LostCall): Layer | null {
  const seen = new Set([id]);
  for (const one of seen) {
    const layer = App.findLayer(one);
    if (layer && !layer.rt.dormant)
      return call.kind === "amplitude" || searchedLayers.includes(layer) ? layer : null;
    seen.add(replacements.get(one) ?? one);
  }
  return null;
}

function noteDeletedLayers(ids: ReadonlySet<string>, { comps, names }: LayersBefore): void {
  forgetOtherProjects();
  for (const home of ids.size ? comps : []) {
    for (const layer of home.layers.filter(({ id }) => ids.has(id))) {
      const { id, pieceOf: clip = id } = layer;
      deletedLayers.delete(id);
      deletedLayers.set(id, { name: names.get(id) ?? layer.name, clip, carriers: carriersIn(home, layer) });
    }
  }
}

const clipOfDeleted = (id: string): string => deletedLayers.get(id)?.clip ?? id;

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

/**
 * Users replace layers: they draw a better head, or record a voice again, and delete the old layer before or
 * afterwards. Finds the new layers at the end of an edit, so that expressions that used the old layers use the new ones.
 */
class Successors {
  readonly #layers = Project.allLayers();
  readonly #leaders = new Map(this.#layers.map((layer) => [layer.id, leadersOf(layer)]));

  /** Whether the layer follows the other one, directly or over further layers. */
  #isFollowing(id: string, leader: string, seen = new Set<string>()): boolean {
    if (seen.has(id)) return false;
    seen.add(id);
    const leaders = [...(this.#leaders.get(id) ?? [])];
    return leaders.includes(leader) || leaders.some((one) => this.#isFollowing(one, leader, seen));
  }

  /**
   * Whether the layer doesn't belong to another figure: it hangs on nothing, or is beside the deleted layer or its
   * follower, and whatever follows it already is beside the follower.
   */
  #isInFigure(layer: Layer, { id, follower }: LostCall): boolean {
    const [carriers, ofFollower] = [carriersOf(layer), carriersOf(follower)];
    const ofDeleted = deletedLayers.get(id)?.carriers ?? [];
    const isAtPlace = !carriers.length || areBeside(carriers, ofDeleted) || areBeside(carriers, ofFollower);
    const others = this.#layers.filter((one) => this.#leaders.get(one.id)!.has(layer.id));
    return (
      isAtPlace && others.every((one) => isPiece(one, follower) || areBeside(carriersOf(one), ofFollower))
    );
  }

  #canReplace = (layer: Layer, lost: LostCall): boolean =>
    fits(layer, lost) && !this.#isFollowing(layer.id, lost.id) && this.#isInFigure(layer, lost);

  /**
   * Returns the calls that refer to the layer from now on, because the user has added it or given it its name. They all
   * named the same layer: the one that was deleted last. So two new heads go to two figures.
   */
  callsForNew(layer: Layer, all: readonly LostCall[]): LostCall[] {
    // If a layer was deleted before the project was opened, its figure may be finished without it. The new layer may
    // then be meant for another figure, unless no other layer has this name.
    const isWaiting = (lost: LostCall) =>
      deletedLayers.has(lost.id) ||
      !this.#layers.some((other) => !isPiece(other, layer) && fits(other, lost));
    const calls = all.filter((lost) => this.#canReplace(layer, lost) && isWaiting(lost));
    const ids = calls.map(({ id }) => id);
    const last = [...deletedLayers.keys()].findLast((id) => ids.includes(id)) ?? ids[0];
    return calls.filter(({ id }) => clipOfDeleted(id) === clipOfDeleted(last!));
  }

  /** Returns the newest layer that was there when the older layer named by the call was deleted, and can replace it. */
  existing(lost: LostCall): Layer | undefined {
    return this.#layers
      .filter(({ id }) => Project.idNum(id) > Project.idNum(lost.id))
      .sort((a, b) => Project.idNum(b.id) - Project.idNum(a.id))
      .find((layer) => this.#canReplace(layer, lost));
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

/**
 * Returns the calls of layers that the edit has added, for example by pasting them, if the named layers were deleted
 * earlier. Leaves out calls for which others have waited already: copies wait like their originals.
 */
function callsOfAdded(calls: readonly LostCall[], { comps, names }: LayersBefore): LostCall[] {
  const added = calls.filter(({ id, follower }) => !names.has(id) && !names.has(follower.id));
  if (!added.length) return [];
  const users = comps.flatMap(({ comp, layers }) => (comp.hidden ? [] : layers));
  const named = new Set(users.flatMap((layer) => [...leadersOf(layer)]));
  return added.filter(({ id }) => !named.has(id));
}

/** Lets calls that name deleted layers refer to the layers that replace these. */
export function replaceDeletedLayers(calls: readonly LostCall[], before: LayersBefore): void {
  const justDeleted = calls.filter(({ id }) => before.names.has(id));
  const ofAdded = callsOfAdded(calls, before);
  noteDeletedLayers(new Set([...justDeleted, ...ofAdded].map(({ id }) => id)), before);
  const added = calls.length ? newlyNamed(before) : [];
  if (!added.length && !justDeleted.length && !ofAdded.length) return;
  const successors = new Successors();
  const waiting = new Set(calls);
  const follow = (lost: LostCall, layer: Layer) => {
    lost.follow(layer);
    waiting.delete(lost);
  };
  for (const lost of ofAdded) {
    const layer = knownReplacement(lost);
    if (layer) follow(lost, layer);
  }
  for (const layer of added)
    for (const lost of successors.callsForNew(layer, [...waiting])) follow(lost, layer);
  for (const lost of [...justDeleted, ...ofAdded].filter((one) => waiting.has(one))) {
    const layer = successors.existing(lost);
    if (layer) follow(lost, layer);
  }
}
