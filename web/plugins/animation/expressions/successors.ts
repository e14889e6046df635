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
  const layers = [...App.project.comps.values()].flatMap((home) => home.layers);
  return new Map(layers.map((layer) => [layer.id, { layer, name: layer.name }]));
}

const carriersOf = (layer: Layer): Layer[] => Renderer.carriersOf(layer, layer.start);

const numberOf = ({ id }: Layer): number => Project.idNum(id);

/**
 * Users draw a better head, or record a voice again, and delete the old one before or afterwards. Finds the new layer,
 * so that the expressions that have followed the old one follow the new one.
 */
export class Successors {
  /** The ids of the layers that need another one, by its id. */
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
   * Whether the layer may replace the deleted layer `id` for the `follower`. Either the follower hangs on it, or all that
   * it follows, and all that follows it, hangs on the same layer as the follower or the deleted one, such as the trunk of
   * their figure. So a new layer that isn't tied to anything yet may replace every other, but the head of another figure
   * may not.
   */
  #isFree(layer: Layer, follower: Layer, id: string): boolean {
    return Renderer.within({ cur: Project.getCompData(Project.compIdOf(follower.id)) }, () => {
      const carriers = carriersOf(follower);
      const deleted = this.before.get(id)?.layer;
      const trunks = [carriers[0], deleted && carriersOf(deleted)[0]].filter((one) => one !== undefined);
      const isOfFigure = (tied: Layer | null) =>
        tied && [tied, ...carriersOf(tied)].some((one) => trunks.some((trunk) => isPiece(one, trunk)));
      const tied = [...neededBy(layer), ...this.#usersOf(layer.id)];
      return carriers.includes(layer) || tied.every((one) => isOfFigure(App.findLayer(one)));
    });
  }

  /**
   * Whether the layer became available in this edit: it was added or has got the name that is searched, or the older layer
   * `id` was deleted. So nothing changes in a finished project while the user works on something else.
   */
  #isNew(layer: Layer, id: string, wanted: string | undefined): boolean {
    const known = this.before.get(layer.id);
    const isNewer = this.before.has(id) && numberOf(layer) > Project.idNum(id);
    return !known || isNewer || (wanted !== undefined && known.name !== layer.name);
  }

  /**
   * Returns the layer that replaces the deleted layer `id` for an expression of the `follower`: the newest free one with
   * the same name. `call` has named the deleted one among the layers `home`.
   */
  find(follower: Layer, id: string, { what, said }: NamingCall, home: readonly Layer[]): Layer | undefined {
    // The next layer gets the number of a deleted one, but the user hasn't meant it. So the old name is searched
    // instead.
    const name = typeof said === "number" ? this.before.get(id)?.name : said;
    if (name === undefined && said !== undefined) return undefined;
    const isMeant = (layer: Layer) =>
      (what !== "amplitude" || App.Amplitude?.isAmplitude(layer)) &&
      (name === undefined || isSameName(layer.name, name));
    // A sound that is called by its name may be in another composition.
    const sounds = () => App.Amplitude?.list(true).map(({ layer }) => layer) ?? [];
    const layers = what === "amplitude" && name !== undefined ? sounds() : home;
    return layers
      .filter((layer) => isMeant(layer) && this.#isNew(layer, id, name))
      .sort((a, b) => numberOf(b) - numberOf(a))
      .find((layer) => this.#isFree(layer, follower, id));
  }
}
