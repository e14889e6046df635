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
  /** What the edit may have changed in the layers, by their ids. */
  fields: ReadonlyMap<string, Pick<Layer, "name" | "parent">>;
}

export function noteLayers(): LayersBefore {
  const comps = [...App.project.comps.values()].map(({ comp, layers }) => ({ comp, layers: [...layers] }));
  const fieldsOf = ({ id, name, parent }: Layer) => [id, { name, parent }] as const;
  return { comps, fields: new Map(comps.flatMap(({ layers }) => layers.map(fieldsOf))) };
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

/** An id that all pieces of a cut clip share. */
const clipOf = ({ id, pieceOf = id }: Layer): string => pieceOf;

/** Returns the layer itself, then its parent, then what moves the parent, and so on, as ids of clips. */
const chainIn = (home: CompData, layer: Layer): string[] =>
  Renderer.within({ cur: home }, () => [layer, ...Renderer.carriersOf(layer, layer.start)]).map(clipOf);

function chainOf(layer: Layer): string[] {
  const home = Project.getCompData(Project.compIdOf(layer.id));
  return home ? chainIn(home, layer) : [clipOf(layer)];
}

/**
 * Whether two layers with these chains are beside each other in one figure: one hangs on the other, or hangs directly on
 * a layer on which the other hangs too.
 */
function areBeside(some: readonly string[], others: readonly string[]): boolean {
  const placeIn = ([layer, parent = layer]: readonly string[]) => parent!;
  return some.includes(placeIn(others)) || others.includes(placeIn(some));
}

interface DeletedLayer {
  name: string;
  clip: string;
  chain: readonly string[];
}

/**
 * The layers that were deleted since the project was opened although expressions name them, by their ids, in the order
 * of their deletion. Those that an undo has brought back stay in the list.
 */
const deletedLayers = new Map<string, DeletedLayer>();
let projectOfDeletedLayers: symbol | undefined;

function noteDeletedLayers(ids: ReadonlySet<string>, { comps, fields }: LayersBefore): void {
  if (projectOfDeletedLayers !== App.project.mark) deletedLayers.clear();
  projectOfDeletedLayers = App.project.mark;
  for (const home of ids.size ? comps : []) {
    for (const layer of home.layers.filter(({ id }) => ids.has(id))) {
      deletedLayers.delete(layer.id);
      const { name } = fields.get(layer.id)!;
      deletedLayers.set(layer.id, { name, clip: clipOf(layer), chain: chainIn(home, layer) });
    }
  }
}

/**
 * Returns the name of the layer that the call has lost. If the expression contains the number of this layer, another
 * layer has this number now, so the name of the deleted layer counts.
 */
export const lostName = ({ call: { nameOrNumber }, id }: LostCall): string | undefined =>
  typeof nameOrNumber === "number" ? deletedLayers.get(id)?.name : nameOrNumber;

/** Whether the call could name the layer. */
function fits(layer: Layer, lost: LostCall): boolean {
  const { call, searchedLayers } = lost;
  if (call.kind === "amplitude" && !App.Amplitude?.isAmplitude(layer)) return false;
  if (call.nameOrNumber === undefined) return searchedLayers.includes(layer);
  // A sound that is called by its name may be in another composition.
  return (
    isSameName(layer.name, lostName(lost)) && (call.kind === "amplitude" || searchedLayers.includes(layer))
  );
}

/**
 * Users replace layers: they draw a better head, or record a voice again, and delete the old layer before or
 * afterwards. Finds the new layers at the end of an edit, so that expressions that used the old layers use the new ones.
 */
class Successors {
  readonly #layers = Project.allLayers().sort((a, b) => Project.idNum(b.id) - Project.idNum(a.id));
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
    const [chain, ofFollower] = [chainOf(layer), chainOf(follower)];
    const ofDeleted = deletedLayers.get(id)?.chain ?? [id];
    const isAtPlace = chain.length === 1 || areBeside(chain, ofDeleted) || areBeside(chain, ofFollower);
    const others = this.#layers.filter((one) => this.#leaders.get(one.id)!.has(layer.id));
    return isAtPlace && others.every((one) => areBeside(chainOf(one), ofFollower));
  }

  #canReplace = (layer: Layer, lost: LostCall): boolean =>
    fits(layer, lost) && !this.#isFollowing(layer.id, lost.id) && this.#isInFigure(layer, lost);

  /**
   * Returns the calls that refer to the layer from now on, because the user has added it, named it or tied it to the
   * figure. They all named the same layer: the one that was deleted last. So two new heads go to two figures.
   */
  callsForNew(layer: Layer, all: readonly LostCall[]): LostCall[] {
    // If a layer was deleted before the project was opened, its figure may be finished without it. The new layer may
    // then be meant for another figure.
    const isMeant = (lost: LostCall) =>
      deletedLayers.has(lost.id) ||
      areBeside(chainOf(layer), chainOf(lost.follower)) ||
      !this.#layers.some((other) => !isPiece(other, layer) && fits(other, lost));
    const calls = all.filter((lost) => this.#canReplace(layer, lost) && isMeant(lost));
    const ids = calls.map(({ id }) => id);
    const last = [...deletedLayers.keys()].findLast((id) => ids.includes(id)) ?? ids[0];
    const clipOfDeleted = (id: string) => deletedLayers.get(id)?.clip ?? id;
    return calls.filter(({ id }) => clipOfDeleted(id) === clipOfDeleted(last!));
  }

  /** Returns the newest layer that can replace the one that the call has lost. */
  newest = (lost: LostCall): Layer | undefined => this.#layers.find((layer) => this.#canReplace(layer, lost));
}

/** Finds the layers that the user has added, named or tied to a figure in an edit. */
class Arrivals {
  readonly #cutClips: ReadonlySet<string>;
  /** The layers that got another parent. */
  readonly #tied: ReadonlySet<string>;

  constructor(private readonly before: LayersBefore) {
    const layers = before.comps.flatMap((home) => home.layers);
    this.#cutClips = new Set(layers.flatMap(({ pieceOf }) => pieceOf ?? []));
    this.#tied = new Set(Project.allLayers().filter(this.#isTied).map(clipOf));
  }

  #isTied = ({ id, parent }: Layer): boolean => {
    const old = this.before.fields.get(id);
    if (!old || !parent || parent === old.parent) return false;
    const [now, before] = [parent, old.parent].map((one) => App.findLayer(one));
    return !now || !before || !isPiece(now, before);
  };

  /** Whether the user has added the layer or given it its name. Copies that a cut has made aren't new to the user. */
  #isNew = ({ id, name, origin, pieceOf = "" }: Layer): boolean => {
    const old = this.before.fields.get(id);
    return old ? !isSameName(old.name, name) : !origin && !this.#cutClips.has(pieceOf);
  };

  /** Whether the user has tied the layers to each other, or to the same figure. */
  #areTied(layer: Layer, other: Layer): boolean {
    const [chain, ofOther] = [chainOf(layer), chainOf(other)];
    return areBeside(chain, ofOther) && [...chain, ...ofOther].some((id) => this.#tied.has(id));
  }

  /** Returns the layers that may be meant to replace deleted ones, each with the calls that may use it. */
  among(calls: readonly LostCall[]): [Layer, LostCall[]][] {
    const layers = Project.allLayers().filter((layer) => this.#tied.size || this.#isNew(layer));
    return eachClipOnce(layers).map((layer) => [
      layer,
      calls.filter(
        (lost) => fits(layer, lost) && (this.#isNew(layer) || this.#areTied(layer, lost.follower)),
      ),
    ]);
  }
}

/** Lets calls that name deleted layers refer to the layers that replace these since the last edit. */
export function replaceDeletedLayers(calls: readonly LostCall[], before: LayersBefore): void {
  if (!calls.length) return;
  const justDeleted = calls.filter(({ id }) => before.fields.has(id));
  noteDeletedLayers(new Set(justDeleted.map(({ id }) => id)), before);
  const arrivals = new Arrivals(before).among(calls).filter(([, lost]) => lost.length);
  if (!arrivals.length && !justDeleted.length) return;
  const successors = new Successors();
  const waiting = new Set(calls);
  const follow = (lost: LostCall, layer: Layer) => {
    lost.follow(layer);
    waiting.delete(lost);
  };
  for (const [layer, lost] of arrivals) {
    const stillWaiting = lost.filter((one) => waiting.has(one));
    for (const one of successors.callsForNew(layer, stillWaiting)) follow(one, layer);
  }
  for (const lost of justDeleted.filter((one) => waiting.has(one))) {
    const layer = successors.newest(lost);
    if (layer) follow(lost, layer);
  }
}
