import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";

/** Something that selects one of a switch layer's pictures by its index `v`, such as a keyframe. */
export type Choice = Pick<Keyframe, "v" | "deletedPicture">;

type Ids = readonly string[];

/**
 * A place in the order of a switch layer's pictures. Choices select places: if the user puts the pictures in
 * another order, the places get other pictures. A place keeps the id of a deleted picture until another one
 * replaces it.
 */
interface Place {
  id: string;
}

/** Whether those of the `pictures` that still exist lie in the same order as before. */
function isOrderKept(pictures: Ids, before: Ids, now: Ids): boolean {
  const kept = before.filter((id) => pictures.includes(id) && now.includes(id));
  return kept.join() === now.filter((id) => kept.includes(id)).join();
}

/** The places of a switch layer's pictures, from bottom to top. `ids` contains all present pictures. */
class Places {
  #list: Place[];
  #ids: Ids;
  /** Index of the picture that each place shows. */
  #shown: ReadonlyMap<Place, number>;

  constructor(known: Ids, ids: Ids) {
    this.#list = [...new Set(known)].map((id) => ({ id }));
    this.#ids = ids;
    this.#sort(this.#list);
    this.#shown = this.#findShown();
  }

  #placeOf = (id: string) => this.#list.find((place) => place.id === id);
  #isPresent = ({ id }: Place) => this.#ids.includes(id);

  /**
   * Finds the picture for each place. The place of a deleted picture shows the new picture that follows, if
   * there is one without a place of its own. Otherwise it shows the same picture as the place before it.
   */
  #findShown(): Map<Place, number> {
    const shown = new Map<Place, number>();
    let last = -1;
    for (const place of this.#list) {
      const next = this.#ids[last + 1];
      if (this.#isPresent(place)) last = this.#ids.indexOf(place.id);
      else if (next !== undefined && !this.#placeOf(next)) last++;
      shown.set(place, Math.max(0, last));
    }
    return shown;
  }

  /** Returns the place of the deleted picture that the new one replaces. */
  #replacedBy = (id: string) => this.#list.find((place) => this.#ids[this.#shown.get(place)!] === id);

  /** Whether a new picture replaces a deleted one, and no new picture beside it could be meant instead. */
  #clearlyReplaces(id: string): boolean {
    if (this.#placeOf(id) || !this.#replacedBy(id)) return false;
    const next = this.#ids[this.#ids.indexOf(id) + 1];
    return next === undefined || this.#placeOf(next) !== undefined || this.#clearlyReplaces(next);
  }

  /** Returns the new pictures between the picture `id` and the nearest ones that have a place. */
  #newBeside(id: string): string[] {
    const at = this.#ids.indexOf(id);
    const from = this.#ids.findLastIndex((one, i) => i < at && this.#placeOf(one));
    const to = this.#ids.findIndex((one, i) => i > at && this.#placeOf(one));
    return this.#ids.slice(from + 1, to < 0 ? undefined : to).filter((one) => one !== id);
  }

  /** Assigns the present pictures of these places to the same places again, in their new order. */
  #sort(places: readonly Place[]): void {
    const present = places.filter(this.#isPresent);
    const ids = present.map(({ id }) => id).sort((a, b) => this.#ids.indexOf(a) - this.#ids.indexOf(b));
    for (const [i, place] of present.entries()) place.id = ids[i]!;
  }

  /**
   * Puts the places in the order of their pictures. The place of a deleted picture still follows the same
   * place as before.
   */
  #arrange(): void {
    const old = this.#list;
    this.#list = old
      .filter(this.#isPresent)
      .sort((a, b) => this.#ids.indexOf(a.id) - this.#ids.indexOf(b.id));
    for (const [i, place] of old.entries())
      if (!this.#isPresent(place)) this.#list.splice(this.#list.indexOf(old[i - 1]!) + 1, 0, place);
  }

  /** Returns the place that the choice selects. A new picture gets a place when it is selected. */
  selectedBy({ v, deletedPicture }: Choice): Place | undefined {
    const deleted = deletedPicture ? this.#placeOf(deletedPicture) : undefined;
    // If the index has changed, the user has selected another picture since.
    if (deleted && this.#shown.get(deleted) === v) return deleted;
    const id = this.#ids[util.clamp(Math.round(Number(v) || 0), 0, Math.max(0, this.#ids.length - 1))];
    if (id === undefined) return undefined;
    if (!this.#placeOf(id)) {
      const replaced = this.#replacedBy(id);
      if (replaced) replaced.id = id;
      else this.#list.push({ id });
      this.#arrange();
    }
    return this.#placeOf(id);
  }

  /** Adapts the places after the pictures were changed. `now` contains the pictures that are present now. */
  update(now: Ids, nameOf: (id: string) => string): void {
    const before = this.#ids;
    const old = this.#list.map(({ id }) => id);
    // A new picture that has replaced a deleted one keeps its place from now on, so that no other new picture
    // can take it. There are two exceptions. If there are more new pictures than deleted ones, the user may
    // be about to delete further ones, and only then it is clear which replaces which. And if the user only
    // moved a new picture past the place of a deleted one, and moves it on now, it leaves the place.
    const isMovedOn = (id: string) =>
      isOrderKept(old, before, now) && !isOrderKept([...old, id], before, now);
    for (const id of before.filter((one) => this.#clearlyReplaces(one))) {
      const replaced = this.#replacedBy(id)!;
      if (!now.includes(replaced.id) && !isMovedOn(id)) replaced.id = id;
    }
    // If several new pictures lie beside a deleted one, its copy replaces it. A copy has the same name.
    for (const place of this.#list) {
      if (!this.#isPresent(place) || now.includes(place.id)) continue;
      const beside = this.#newBeside(place.id);
      const copies = beside.filter((id) => now.includes(id) && nameOf(id) === nameOf(place.id));
      if (beside.length > 1 && copies.length === 1) place.id = copies[0]!;
    }
    this.#ids = now;
    const returned = this.#list.filter((place) => this.#isPresent(place) && !before.includes(place.id));
    this.#sort(this.#list.filter((place) => !returned.includes(place)));
    this.#arrange();
    this.#shown = this.#findShown();
  }

  /** Makes the choice select the place. */
  select(choice: Choice, place: Place): void {
    choice.v = this.#shown.get(place)!;
    if (this.#isPresent(place)) delete choice.deletedPicture;
    else choice.deletedPicture = place.id;
  }

  /** Returns the pictures that have a place. Deleted ones are only included if they are still selected. */
  known(selected: readonly (Place | undefined)[]): string[] {
    return this.#list
      .filter((place) => this.#isPresent(place) || selected.includes(place))
      .map(({ id }) => id);
  }
}

/**
 * Call this after pictures were added, deleted or moved. `before` and `now` contain their ids from bottom to
 * top. `known` is the result of the last call: the ids of the pictures that have a place (see `Place`),
 * including deleted ones. At first, all pictures have one.
 *
 * - If pictures with a place change their order, the places stay, so each choice selects another picture.
 *
 * - New pictures get a place when something selects them. Until then, they can be moved without changing what
 *   is selected. One that lies where another was deleted is selected instead of it. If there are several,
 *   this is the one with the same name. `nameOf` returns the name that a picture had in `before`.
 *
 * - If a deleted picture returns, it is selected again.
 */
export function followPictures(
  choices: readonly Choice[],
  before: Ids,
  now: Ids,
  known: Ids,
  nameOf: (id: string) => string,
): string[] {
  const places = new Places(known, before);
  const selected = choices.map((choice) => places.selectedBy(choice));
  places.update(now, nameOf);
  for (const [i, choice] of choices.entries()) if (selected[i]) places.select(choice, selected[i]);
  return places.known(selected);
}
