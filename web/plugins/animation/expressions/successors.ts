import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { isSameName } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { neededBy } from "../../../model/refs";
import type { NamingCall } from "./naming-calls";

/** All layers of the project before an edit, by their ids, with the names that they had then. */
export type LayersBefore = ReadonlyMap<string, { layer: Layer; name: string }>;

export function noteLayers(): LayersBefore {
  const layers = [...App.project.comps.values()].flatMap((data) => data.layers);
  return new Map(layers.map((layer) => [layer.id, { layer, name: layer.name }]));
}

/** Returns the layers that move this one when it begins: its parents, and the layers that move these. */
const carriersOf = (layer: Layer): Layer[] => Renderer.carriersOf(layer, layer.start);

const numberOf = ({ id }: Layer): number => Project.idNum(id);

/**
 * Users replace layers: they draw a better head, or record a voice again, and delete the old layer before or
 * afterwards. Finds the new layer, so that expressions that used the old layer use the new one.
 */
export class Successors {
  /** For the id of each layer: the ids of the layers that need this layer. */
  #users: Map<string, Set<string>> | undefined;

  constructor(private readonly before: LayersBefore) {}

  #usersOf(id: string): ReadonlySet<string> {
    if (!this.#users) {
      this.#users = new Map();
      for (const user of Project.allLayers()) {
        for (const needed of neededBy(user))
          this.#users.set(needed, (this.#users.get(needed) ?? new Set()).add(user.id));
      }
    }
    return this.#users.get(id) ?? new Set();
  }

  /**
   * Whether the layer may replace the deleted layer `id` in an expression of the layer `follower`. A layer that moves
   * the follower always may. Any other layer may only if all layers that it needs, and all layers that need it, are
   * attached to the parent of the follower or of the deleted layer, such as the trunk of their figure. So the head of
   * another figure may not, but a new layer that isn't connected to any other layer yet may.
   */
  #mayReplace(layer: Layer, follower: Layer, id: string): boolean {
    return Renderer.within({ cur: Project.getCompData(Project.compIdOf(follower.id)) }, () => {
      const carriers = carriersOf(follower);
      const deleted = this.before.get(id)?.layer;
      const parents = [carriers[0], deleted && carriersOf(deleted)[0]].filter((one) => one !== undefined);
      const isAttachedToParent = (connected: Layer | null) =>
        connected &&
        [connected, ...carriersOf(connected)].some((one) => parents.some((parent) => isPiece(one, parent)));
      const connected = [...neededBy(layer), ...this.#usersOf(layer.id)];
      return carriers.includes(layer) || connected.every((one) => isAttachedToParent(App.findLayer(one)));
    });
  }

  /**
   * Whether the current edit has made the layer a possible replacement: the edit has added it, has given it the name
   * `wanted`, or has deleted the older layer `id`. So nothing changes in a finished project while the user works on
   * something else.
   */
  #isNewlyAvailable(layer: Layer, id: string, wanted: string | undefined): boolean {
    const known = this.before.get(layer.id);
    const isNewer = this.before.has(id) && numberOf(layer) > Project.idNum(id);
    return !known || isNewer || (wanted !== undefined && known.name !== layer.name);
  }

  /**
   * Returns the layer that replaces the deleted layer `id` in an expression of the layer `follower`: the newest
   * suitable layer with the same name. The deleted layer was named by a call in the expression, and found among
   * `searchedLayers`.
   */
  find(
    follower: Layer,
    id: string,
    { kind, nameOrNumber }: NamingCall,
    searchedLayers: readonly Layer[],
  ): Layer | undefined {
    // If the expression contains the number of the deleted layer, another layer has this number now. So look for the
    // name of the deleted layer instead.
    const name = typeof nameOrNumber === "number" ? this.before.get(id)?.name : nameOrNumber;
    if (name === undefined && nameOrNumber !== undefined) return undefined;
    const isSought = (layer: Layer) =>
      (kind !== "amplitude" || App.Amplitude?.isAmplitude(layer)) &&
      (name === undefined || isSameName(layer.name, name));
    // A sound that is called by its name may be in another composition.
    const layers = kind === "amplitude" && name !== undefined ? Project.allLayers() : searchedLayers;
    return layers
      .filter((layer) => isSought(layer) && this.#isNewlyAvailable(layer, id, name))
      .sort((a, b) => numberOf(b) - numberOf(a))
      .find((layer) => this.#mayReplace(layer, follower, id));
  }
}
