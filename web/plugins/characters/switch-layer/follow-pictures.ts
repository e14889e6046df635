import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import type { KnownPicture } from "../switch-layer-api";

/** Something that selects one of a switch layer's pictures by its index `v`, such as a keyframe. */
export type Choice = Pick<Keyframe, "v" | "deletedPicture">;

export type Picture = Pick<KnownPicture, "id" | "name">;

type Pictures = readonly Picture[];

const indexIn = (pictures: Pictures, id: string | undefined): number =>
  pictures.findIndex((one) => one.id === id);
const has = (pictures: Pictures, id: string | undefined): boolean => indexIn(pictures, id) >= 0;
const byAge = (one: Picture, other: Picture): number => Project.idNum(one.id) - Project.idNum(other.id);

/** Follows the pictures of a switch layer through an edit. All lists are sorted from bottom to top. */
class Following {
  /** Deleted pictures are included. They stay above the one that was below them. */
  #known: KnownPicture[];

  constructor(
    known: readonly KnownPicture[],
    private readonly before: Pictures,
    private readonly now: Pictures,
  ) {
    this.#known = known.map((one) => ({ ...one, ...before.find(({ id }) => id === one.id) }));
  }

  #isThere = ({ id }: Picture): boolean => has(this.now, id);
  #isKnown = ({ id }: Picture): boolean => has(this.#known, id);

  /** Returns the index of the picture that is shown where the known one is selected: this one, or the one before. */
  #shownFor(one: KnownPicture, pictures: Pictures): number {
    const upToThis = this.#known.slice(0, this.#known.indexOf(one) + 1);
    const ids = upToThis.reverse().flatMap(({ id, replacedBy }) => [id, replacedBy]);
    const shown = ids.find((id) => has(pictures, id));
    return Math.max(0, indexIn(pictures, shown));
  }

  /** Adds a picture to the known ones, right below the one that lies above it. */
  #know(picture: Picture): KnownPicture {
    const above = this.before.slice(indexIn(this.before, picture.id)).find(this.#isKnown);
    const known = { ...picture };
    this.#known.splice(above ? indexIn(this.#known, above.id) : this.#known.length, 0, known);
    return known;
  }

  /** Returns the picture that the choice means. */
  meantBy({ v, deletedPicture }: Choice): KnownPicture | undefined {
    const last = Math.max(0, this.before.length - 1);
    const picture = this.before[util.clamp(Math.round(Number(v) || 0), 0, last)];
    const deleted = this.#known.find(({ id }) => id === deletedPicture);
    // If the index has changed, the user has selected another picture since.
    const isSame = deleted && this.#shownFor(deleted, this.before) === v;
    // If the replacement of a deleted picture is deleted too, the choice means the replacement from now on.
    const isReplacementLost = picture && picture.id === deleted?.replacedBy && !this.#isThere(picture);
    if (isSame && !isReplacementLost) return deleted;
    return picture && (this.#known.find(({ id }) => id === picture.id) ?? this.#know(picture));
  }

  /** If the user has changed the order of known pictures, each choice selects the one that has come to its place. */
  #reorder(): void {
    const places = this.#known.filter((one) => this.#isThere(one) && has(this.before, one.id));
    const pictures = this.now.filter(({ id }) => has(places, id));
    const moved = new Map(places.map(({ id }, i) => [id, pictures[i]!]));
    for (const one of this.#known) {
      Object.assign(one, moved.get(one.id));
      const replacement = moved.get(one.replacedBy ?? "");
      if (replacement) one.replacedBy = replacement.id;
      if (this.#isThere(one)) delete one.replacedBy;
    }
  }

  /** Sorts the known pictures: one that was deleted may have returned to another place. */
  #sort(): void {
    const old = this.#known;
    this.#known = old.filter(this.#isThere).sort((a, b) => indexIn(this.now, a.id) - indexIn(this.now, b.id));
    for (const [i, one] of old.entries())
      if (!this.#isThere(one)) this.#known.splice(this.#known.indexOf(old[i - 1]!) + 1, 0, one);
  }

  /** Returns the nearest known picture above the given one that still exists. */
  #above(id: string, pictures: Pictures): string | undefined {
    const above = pictures.slice(indexIn(pictures, id) + 1);
    return above.find((one) => this.#isKnown(one) && this.#isThere(one))?.id;
  }

  /** Whether the edit has added the picture, or moved it past a known one. */
  #isPut({ id }: Picture): boolean {
    const others = this.now.filter((one) => has(this.before, one.id));
    return !has(this.before, id) || this.#above(id, this.before) !== this.#above(id, others);
  }

  /** Returns the deleted picture that the new one replaces. */
  #replacedBy = (picture: Picture) => this.#known.find(({ replacedBy }) => replacedBy === picture.id);

  /** Returns the deleted pictures that nothing replaces. */
  #missing = (): KnownPicture[] =>
    this.#known.filter((one) => !this.#isThere(one) && !has(this.now, one.replacedBy));

  #takeNames(): void {
    for (const missing of this.#missing()) {
      const added = this.now.filter((one) => !this.#isKnown(one) && !this.#replacedBy(one));
      const namesake = added.sort(byAge).find(({ name }) => name && name === missing.name);
      if (namesake) missing.replacedBy = namesake.id;
    }
  }

  /**
   * Whether a new picture lies where the missing one was, and the user has put it there, or has deleted the missing one
   * now. It must be below an older one: new pictures on top may be meant for later, unless no older one is left.
   */
  #isInPlaceOf(missing: Picture, picture: Picture): boolean {
    const isBeside = this.#above(picture.id, this.now) === this.#above(missing.id, this.#known);
    if (this.#isKnown(picture) || !isBeside) return false;
    const isPut = this.#isPut(picture);
    // The user may have moved the picture past the place of another missing one.
    const replaced = this.#replacedBy(picture);
    if (replaced && (!isPut || replaced.name === picture.name)) return false;
    if (!this.now.some(this.#isKnown)) return true;
    const above = this.now.slice(indexIn(this.now, picture.id)).filter(this.#isKnown);
    const isBelowOlder = above.some((one) => byAge(one, picture) < 0);
    return isBelowOlder && (isPut || has(this.before, missing.id));
  }

  #takePlaces(): void {
    const taken = new Set<Picture>();
    const isAnyLeft = this.now.some(this.#isKnown);
    for (const missing of this.#missing()) {
      const put = this.now.filter((one) => !taken.has(one) && this.#isInPlaceOf(missing, one));
      const wasAt = indexIn(this.before, missing.id);
      // If there are several, the one above the old one is meant: new layers are added above the selected one.
      const above = put.find(({ id }) => isAnyLeft && indexIn(this.before, id) > wasAt);
      const picture = above ?? put[0];
      if (!picture) continue;
      delete this.#replacedBy(picture)?.replacedBy;
      missing.replacedBy = picture.id;
      taken.add(picture);
    }
  }

  /** Returns the pictures that are known from now on. Deleted ones are forgotten unless they are `selected`. */
  update(selected: readonly (KnownPicture | undefined)[]): KnownPicture[] {
    this.#known = this.#known.filter((one) => this.#isThere(one) || selected.includes(one));
    this.#reorder();
    this.#sort();
    this.#takeNames();
    this.#takePlaces();
    return this.#known;
  }

  /** Makes the choice select the known picture, or what is shown instead. */
  select(choice: Choice, picture: KnownPicture): void {
    choice.v = this.#shownFor(picture, this.now);
    if (this.#isThere(picture)) delete choice.deletedPicture;
    else choice.deletedPicture = picture.id;
  }
}

/**
 * Call this after pictures were added, deleted, moved or renamed. `before` and `now` contain them from bottom to top.
 * `known` is the result of the last call. At first, all pictures are known.
 *
 * - If known pictures change their order, each choice selects the one that has come to its place. New pictures aren't
 *   known until something selects them, so they can be moved without changing what is selected.
 *
 * - If a picture is deleted, the one below it is selected, until the deleted one returns or a new one replaces it: one
 *   with its name, or one that the user puts to where it was, below an older one.
 */
export function followPictures(
  choices: readonly Choice[],
  before: readonly Picture[],
  now: readonly Picture[],
  known: readonly KnownPicture[],
): KnownPicture[] {
  const following = new Following(known, before, now);
  const selected = choices.map((choice) => following.meantBy(choice));
  const all = following.update(selected);
  for (const [i, choice] of choices.entries()) if (selected[i]) following.select(choice, selected[i]);
  return all;
}
