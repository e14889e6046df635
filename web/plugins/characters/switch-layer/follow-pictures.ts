import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";

/** Something that selects one of a switch layer's pictures by its index `v`, such as a keyframe. */
export type Choice = Pick<Keyframe, "v" | "deletedPicture">;

type Ids = readonly string[];

/** Keyframes select places, and each place belongs to a picture. Deleted pictures keep theirs. */
interface Place {
  id: string;
}

/**
 * Returns the index of the picture that each place shows. Where a picture was deleted, this is a new one that has no
 * place of its own yet. Until there is one, it is the picture before it.
 */
function shownAt(places: readonly Place[], ids: Ids): Map<Place, number> {
  const shown = new Map<Place, number>();
  const taken = new Set(places.map(({ id }) => id));
  let last = -1;
  for (const place of places) {
    const next = ids[last + 1];
    if (ids.includes(place.id)) last = ids.indexOf(place.id);
    else if (next !== undefined && !taken.has(next)) last++;
    shown.set(place, Math.max(0, last));
  }
  return shown;
}

/** Adds a place below that of the next higher picture. */
function insert(places: Place[], place: Place, ids: Ids): void {
  const above = places.findIndex(({ id }) => ids.indexOf(id) > ids.indexOf(place.id));
  places.splice(above < 0 ? places.length : above, 0, place);
}

/** Gives the places of the present pictures to the same pictures in the order of `ids`. */
function sort(places: readonly Place[], ids: Ids): void {
  const present = places.filter(({ id }) => ids.includes(id));
  const sorted = present.map(({ id }) => id).sort((a, b) => ids.indexOf(a) - ids.indexOf(b));
  for (const [i, place] of present.entries()) place.id = sorted[i]!;
}

/** Whether those of the `pictures` that still exist lie in the same order as before. */
function keepOrder(pictures: Ids, before: Ids, now: Ids): boolean {
  const kept = before.filter((id) => pictures.includes(id) && now.includes(id));
  return kept.join() === now.filter((id) => kept.includes(id)).join();
}

/** The places of a switch layer's pictures before these were changed. `ids` contains the pictures of that time. */
class OldPlaces {
  readonly places: Place[];
  readonly #shown: Map<Place, number>;

  constructor(
    known: Ids,
    readonly ids: Ids,
  ) {
    this.places = [...new Set(known)].map((id) => ({ id }));
    sort(this.places, ids);
    this.#shown = shownAt(this.places, ids);
  }

  /** Returns the place of the deleted picture that the new one `id` replaces. */
  #replacedBy = (id: string) => this.places.find((place) => this.ids[this.#shown.get(place)!] === id);

  #has = (id: string) => this.places.some((place) => place.id === id);

  /** Returns the place that is selected. If it shows a new picture, this gets the place for good. */
  selectedBy({ v, deletedPicture }: Choice): Place | undefined {
    const deleted = this.places.find(({ id }) => id === deletedPicture);
    // If the index is another one, something else was selected since.
    if (deleted && this.#shown.get(deleted) === v) return deleted;
    const id = this.ids[util.clamp(Math.round(Number(v) || 0), 0, Math.max(0, this.ids.length - 1))];
    if (id === undefined) return undefined;
    if (!this.#has(id)) {
      const replaced = this.#replacedBy(id);
      if (replaced) replaced.id = id;
      else insert(this.places, { id }, this.ids);
    }
    return this.places.find((place) => place.id === id);
  }

  /**
   * New pictures that have replaced deleted ones get their places for good, so that others can't take these. This
   * excludes pictures that were only moved through the place of a deleted one, and deleted ones that are back `now`.
   */
  settle(now: Ids): void {
    const others = this.places.map(({ id }) => id);
    const isPassing = (id: string) =>
      keepOrder(others, this.ids, now) && !keepOrder([...others, id], this.ids, now);
    for (const id of this.ids) {
      const replaced = this.#has(id) ? undefined : this.#replacedBy(id);
      if (replaced && !now.includes(replaced.id) && !isPassing(id)) replaced.id = id;
    }
  }
}

/**
 * Call this after pictures were added, deleted or moved. `before` and `now` contain their ids from bottom to top. `known`
 * is the result of the last call: the pictures that have a place, including deleted ones. At first, all have one.
 *
 * - If pictures with a place change their order, the places stay, so each choice selects another picture.
 *
 * - New pictures get a place when something selects them. Until then, they can be moved without changing what is
 *   selected. One that lies where another was deleted is selected instead of it.
 *
 * - If a deleted picture returns, it is selected again.
 */
export function followPictures(choices: readonly Choice[], before: Ids, now: Ids, known: Ids): string[] {
  const old = new OldPlaces(known, before);
  const selected = choices.map((choice) => old.selectedBy(choice));
  old.settle(now);
  const isBack = ({ id }: Place) => now.includes(id) && !before.includes(id);
  const places = old.places.filter((place) => !isBack(place));
  sort(places, now);
  for (const place of old.places.filter(isBack)) insert(places, place, now);
  const shown = shownAt(places, now);
  for (const [i, choice] of choices.entries()) {
    const place = selected[i];
    if (!place) continue;
    choice.v = shown.get(place)!;
    if (now.includes(place.id)) delete choice.deletedPicture;
    else choice.deletedPicture = place.id;
  }
  return places.filter((place) => now.includes(place.id) || selected.includes(place)).map(({ id }) => id);
}
