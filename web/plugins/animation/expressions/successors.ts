/**
 * Users replace layers: they draw a better head, or record a voice again, and delete the old layer before or afterwards.
 * The functions in this file find the new layer, so that expressions which named the old one use the new one.
 */

import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { isSameName } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { leadersOf } from "../../../model/refs";
import type { NamingCall } from "./naming-calls";

/** The names that all layers had before an edit, by the ids of the layers. */
export type NamesBefore = ReadonlyMap<string, string>;

export const noteNames = (): NamesBefore => new Map(Project.allLayers().map(({ id, name }) => [id, name]));

/** A layer that follows another one, because its expression names that layer or because that sound drives it. */
export interface Reference {
  /** The layer with the expression. */
  follower: Layer;
  /** Id of the layer that it follows; undefined if there is no such layer. */
  id?: string | undefined;
  /** If that layer has replaced a deleted one here: id of the deleted layer. */
  deleted?: string | undefined;
}

/** A call in an expression that names a deleted layer. */
export interface LostCall {
  call: NamingCall;
  reference: Reference & { id: string };
  /** The composition that contains the layer with the expression. */
  ownComp: CompData;
  /** The layers among which the call searches for its layer. */
  searchedLayers: readonly Layer[];
}

/** Returns the layer that carries the whole figure, such as the trunk; the layer itself if nothing carries it. */
const figureOf = (layer: Layer): Layer => Renderer.carriersOf(layer, layer.start).at(-1) ?? layer;
const isCarried = (layer: Layer): boolean => figureOf(layer) !== layer;

/**
 * When a clip is cut, a hidden copy of each removed layer is kept. Returns the id of the layer from which the copy was
 * made, or `id` itself if this is no hidden copy.
 */
function originalOf(id: string): string {
  const layer = App.findLayer(id);
  return (layer?.rt.dormant && layer.origin) || id;
}

/** Finds new layers for calls that name deleted ones. */
class Successors {
  readonly #references: readonly Reference[];
  readonly #leaders = new Map<string, Reference[]>();

  constructor(
    named: readonly Reference[],
    /** The names of all layers before the edit. */
    private readonly names: NamesBefore,
  ) {
    const isNamed = new Set(named.map(({ follower, id }) => `${follower.id} ${id}`));
    const driven = Project.allLayers().flatMap((follower) =>
      [...leadersOf(follower)].map((id) => ({ follower, id })),
    );
    this.#references = [
      ...named,
      ...driven.filter(({ follower, id }) => !isNamed.has(`${follower.id} ${id}`)),
    ];
    for (const one of this.#references)
      this.#leaders.set(one.follower.id, [...(this.#leaders.get(one.follower.id) ?? []), one]);
  }

  /** Whether the layer follows the deleted one, directly or over further layers. */
  #isFollowing(layer: string, deleted: string, seen = new Set<string>()): boolean {
    if (seen.has(layer)) return false;
    seen.add(layer);
    return (this.#leaders.get(layer) ?? []).some(
      (one) =>
        one.deleted === deleted || one.id === deleted || (one.id && this.#isFollowing(one.id, deleted, seen)),
    );
  }

  /**
   * Whether the layer can replace the deleted one for the follower. Layers that are attached to another figure, or that
   * parts of another figure follow, are the head or the voice of that figure.
   */
  #isFree(layer: Layer, { follower, id }: LostCall["reference"]): boolean {
    const deleted = originalOf(id);
    const isOfOtherFigure = (one: Layer) => !isPiece(figureOf(one), figureOf(follower));
    return (
      !isPiece(layer, follower) &&
      !([layer, follower].every(isCarried) && isOfOtherFigure(layer)) &&
      !this.#isFollowing(layer.id, id) &&
      this.#references.every(
        (one) => one.id !== layer.id || one.deleted === deleted || !isOfOtherFigure(one.follower),
      )
    );
  }

  /** Returns the newest free layer with the name of the deleted one. */
  #find({ call, reference, searchedLayers }: LostCall): Layer | undefined {
    const { kind, nameOrNumber } = call;
    const name = typeof nameOrNumber === "string" ? nameOrNumber : this.names.get(reference.id);
    const hasName = (layer: Layer) => name !== undefined && isSameName(layer.name, name);
    // `amplitude()` means a loudness layer with any name.
    const canBeMeant = (layer: Layer) =>
      (kind !== "amplitude" || App.Amplitude?.isAmplitude(layer)) &&
      (nameOrNumber === undefined || hasName(layer));
    const findIn = (layers: readonly Layer[]) =>
      layers
        .filter((layer) => canBeMeant(layer) && this.#isFree(layer, reference))
        .sort(
          (a, b) => Number(hasName(b)) - Number(hasName(a)) || Project.idNum(b.id) - Project.idNum(a.id),
        )[0];
    // A sound that is searched by its name may also be in another composition.
    const isAnywhere = kind === "amplitude" && nameOrNumber !== undefined;
    return findIn(searchedLayers) ?? (isAnywhere ? findIn(Project.allLayers()) : undefined);
  }

  of = (lost: LostCall): Layer | undefined => Renderer.within({ cur: lost.ownComp }, () => this.#find(lost));
}

const keyOf = ({ reference: { follower, id } }: LostCall): string => `${follower.id} ${id}`;

/** The calls that could already have used another layer before the edit. The keys are those of `keyOf`. */
let replaceableBefore: ReadonlySet<string> = new Set();

/** Call this before an edit, with all calls in expressions that name deleted layers. */
export function noteLostCalls(calls: readonly LostCall[], references: readonly Reference[]): void {
  const successors = calls.length ? new Successors(references, new Map()) : undefined;
  replaceableBefore = new Set(calls.filter((lost) => successors?.of(lost)).map(keyOf));
}

/**
 * Makes calls that name deleted layers refer to the layers that replace them. Calls that another layer could have served
 * before the edit already are left out: a finished figure mustn't change while the user works on something else.
 */
export function replaceDeletedLayers(
  calls: readonly LostCall[],
  references: readonly Reference[],
  names: NamesBefore,
): void {
  if (!calls.length) return;
  const successors = new Successors(references, names);
  for (const lost of calls.filter((one) => !replaceableBefore.has(keyOf(one)))) {
    const { reference } = lost;
    const layer = successors.of(lost);
    // If several layers have replaced each other, the first one is remembered.
    if (layer)
      Object.assign(reference, { id: layer.id, deleted: reference.deleted ?? originalOf(reference.id) });
  }
}
