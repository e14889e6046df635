import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { isSameName } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { neededBy } from "../../../model/refs";
import type { NamingCall } from "./naming-calls";

/**
 * Returns the layer that carries all parts of the layer's figure, such as the trunk; the layer itself if it has no
 * carrier.
 */
const figureOf = (layer: Layer): Layer => Renderer.carriersOf(layer, layer.start).at(-1) ?? layer;

const numberOf = ({ id }: Layer): number => Project.idNum(id);

/**
 * Users draw a better head, or record a voice again, and delete the old one before or afterwards. Finds the new layer,
 * so that the expressions that have followed the old one follow the new one.
 */
export class Successors {
  /** The layers that need another one, by its id. */
  #users: Map<string, Set<Layer>> | undefined;

  /** `names` contains the names of all layers before the edit, by their ids. */
  constructor(private readonly names: ReadonlyMap<string, string>) {}

  #usersOf(id: string): ReadonlySet<Layer> {
    if (!this.#users) {
      this.#users = new Map();
      for (const user of Project.allLayers()) {
        for (const needed of neededBy(user))
          this.#users.set(needed, (this.#users.get(needed) ?? new Set()).add(user));
      }
    }
    return this.#users.get(id) ?? new Set();
  }

  /** Whether the layer belongs to another figure than the `follower`, or something outside of this figure needs it. */
  #isTaken(layer: Layer, follower: Layer): boolean {
    return Renderer.within({ cur: Project.getCompData(Project.compIdOf(follower.id)) }, () => {
      const figures = [figureOf(follower), figureOf(layer)] as const;
      const isOfOther = figures[0] !== follower && figures[1] !== layer && !isPiece(...figures);
      const isOutside = (user: Layer) => !figures.some((figure) => isPiece(figure, figureOf(user)));
      return isOfOther || [...this.#usersOf(layer.id)].some(isOutside);
    });
  }

  /**
   * Returns the layer that replaces the deleted layer `id` for an expression of the `follower`. `call` has named the
   * deleted one among the layers `home`.
   *
   * This is the newest layer with the same name, if it is newer than the deleted one, hasn't followed this itself, and
   * doesn't belong to others. If there was none when the layer was deleted, only one that gets the name later replaces
   * it, also an older one. So nothing changes in a finished project while the user works on something else.
   */
  find(follower: Layer, id: string, call: NamingCall, home: readonly Layer[]): Layer | undefined {
    const { what, said } = call;
    // The next layer gets the number of a deleted one, but the user hasn't meant it. So the old name is searched
    // instead.
    const name = typeof said === "number" ? this.names.get(id) : said;
    if (name === undefined && said !== undefined) return undefined;
    const isNew = (layer: Layer) =>
      this.names.get(layer.id) !== layer.name || (this.names.has(id) && numberOf(layer) > Project.idNum(id));
    const isMeant = (layer: Layer) =>
      (what !== "amplitude" || App.Amplitude?.isAmplitude(layer)) &&
      (name === undefined || isSameName(layer.name, name));
    // A sound that is called by its name may be in another composition.
    const layers = what === "amplitude" && name !== undefined ? Project.allLayers() : home;
    return layers
      .filter((layer) => isNew(layer) && isMeant(layer) && !this.#usersOf(id).has(layer))
      .sort((a, b) => numberOf(b) - numberOf(a))
      .find((layer) => !this.#isTaken(layer, follower));
  }
}
