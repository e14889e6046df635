import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";

/** Something that selects one of a switch layer's pictures by its index `v`, such as a keyframe. */
export type Choice = Pick<Keyframe, "v" | "deletedPicture">;

export type Picture = Pick<Layer, "id" | "name">;

type Ids = readonly string[];

/** Names of pictures by their ids. */
type Names = ReadonlyMap<string, string>;

/**
 * A place in the order of a switch layer's pictures. Choices select places: if the user puts the pictures in
 * another order, the places get other pictures. A place keeps the id of a deleted picture until another one
 * replaces it.
 */
interface Place {
  id: string;
}

/** Sorts pictures by the order in which they were created. */
const byAge = (a: string, b: string): number => Project.idNum(a) - Project.idNum(b);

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

  constructor(
    known: Ids,
    ids: Ids,
    private names: Names,
  ) {
    this.#list = [...new Set(known)].map((id) => ({ id }));
    this.#ids = ids;
    this.#sort(this.#list);
    this.#shown = this.#findShown();
  }

  #placeOf = (id: string) => this.#list.find((place) => place.id === id);
  #isPresent = ({ id }: Place) => this.#ids.includes(id);

  /**
   * Finds the new pictures that have the name of a deleted one. If there are several, the oldest counts. The keys are the
   * ids of the deleted ones.
   */
  #findNamesakes(): Map<string, string> {
    const found = new Map<string, string>();
    const added = this.#ids.filter((id) => !this.#placeOf(id)).sort(byAge);
    for (const { id } of this.#list.filter((place) => !this.#isPresent(place))) {
      const i = added.findIndex((one) => this.names.get(one) === this.names.get(id));
      if (i >= 0) found.set(id, added.splice(i, 1)[0]!);
    }
    return found;
  }

  /**
   * Whether the picture is new and may replace a deleted one without having its name. For this, the user must have put it
   * below an older one. New pictures are added on top and may be meant for later, unless no older one is left.
   */
  #mayReplace(id: string): boolean {
    const older = this.#ids.filter((one) => this.#placeOf(one) && byAge(one, id) < 0);
    const isOnTop = older.every((one) => this.#ids.indexOf(one) < this.#ids.indexOf(id));
    return !this.#placeOf(id) && (!isOnTop || !older.length);
  }

  /**
   * Finds the picture for each place. The place of a deleted picture shows the new one with the same name, or else the
   * one that the user has put there. If there is none, it shows the picture before.
   */
  #findShown(): Map<Place, number> {
    const namesakes = this.#findNamesakes();
    const others = this.#ids.filter((id) => ![...namesakes.values()].includes(id));
    const shown = new Map<Place, number>();
    let last = -1;
    for (const place of this.#list) {
      const [namesake, next] = [namesakes.get(place.id), others[last + 1]];
      if (this.#isPresent(place)) last = others.indexOf(place.id);
      else if (!namesake && next !== undefined && this.#mayReplace(next)) last++;
      shown.set(place, Math.max(0, this.#ids.indexOf(namesake ?? others[Math.max(0, last)] ?? "")));
    }
    return shown;
  }

  /** Returns the place of the deleted picture that the new one replaces. */
  #replacedBy = (id: string) => this.#list.find((place) => this.#ids[this.#shown.get(place)!] === id);

  /**
   * Whether the user has put a new picture to where a deleted one was, and no new picture beside it could be meant
   * instead. One with the same name isn't meant here: it replaces the deleted one wherever it is.
   */
  #clearlyReplaces(id: string): boolean {
    const replaced = this.#placeOf(id) ? undefined : this.#replacedBy(id);
    if (!replaced || this.names.get(replaced.id) === this.names.get(id)) return false;
    const next = this.#ids[this.#ids.indexOf(id) + 1];
    return next !== undefined && (this.#placeOf(next) !== undefined || this.#clearlyReplaces(next));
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
  update(now: Ids, names: Names): void {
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
    // A picture that has replaced a deleted one because of its name keeps this place when it gets another name.
    for (const [deleted, id] of this.#findNamesakes())
      if (!now.includes(deleted) && names.get(id) !== this.names.get(id)) this.#placeOf(deleted)!.id = id;
    this.#arrange();
    this.names = names;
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
 * Call this after pictures were added, deleted, moved or renamed. `before` and `now` contain them from bottom to top.
 * `known` is the result of the last call: the pictures that have a place (see `Place`), including deleted ones.
 * At first, all pictures have one.
 *
 * - If pictures with a place change their order, the places stay, so each choice selects another picture.
 *
 * - New pictures get a place when something selects them. Until then, they can be moved without changing what
 *   is selected. But if one has the name of a deleted picture, or was put where this was, it is selected
 *   instead of it.
 *
 * - If a deleted picture returns, it is selected again.
 */
export function followPictures(
  choices: readonly Choice[],
  before: readonly Picture[],
  now: readonly Picture[],
  known: readonly Picture[],
): Picture[] {
  const namesOf = (pictures: readonly Picture[]) => new Map(pictures.map(({ id, name }) => [id, name]));
  const names = namesOf([...known, ...before, ...now]);
  const [knownIds, idsBefore, ids] = [known, before, now].map((pictures) => pictures.map(({ id }) => id));
  const places = new Places(knownIds!, idsBefore!, namesOf([...known, ...before]));
  const selected = choices.map((choice) => places.selectedBy(choice));
  places.update(ids!, names);
  for (const [i, choice] of choices.entries()) if (selected[i]) places.select(choice, selected[i]);
  return places.known(selected).map((id) => ({ id, name: names.get(id)! }));
}
