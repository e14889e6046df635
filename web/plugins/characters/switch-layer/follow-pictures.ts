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

/**
 * Compares the pictures of a switch layer before and after an edit, and finds out which picture each keyframe must
 * select now. All lists are sorted from bottom to top.
 */
class PictureComparison {
  /**
   * The pictures that keyframes may select. A deleted picture stays in this list at its old position: directly above
   * the picture that was below it.
   */
  #known: KnownPicture[];

  constructor(
    known: readonly KnownPicture[],
    private readonly before: Pictures,
    private readonly now: Pictures,
  ) {
    const isFirst = ({ id }: Picture, i: number) => indexIn(known, id) === i;
    const nameOf = (one: Picture) => before.find(({ id }) => id === one.id)?.name ?? one.name;
    this.#known = known.filter(isFirst).map((one) => ({ ...one, name: nameOf(one) }));
  }

  #isThere = ({ id }: Picture): boolean => has(this.now, id);
  #isKnown = ({ id }: Picture): boolean => has(this.#known, id);

  /**
   * Returns the index in `pictures` of the picture that is shown where a keyframe selects `one`. If `one` was deleted,
   * this is its replacement, or else the nearest picture below it.
   */
  #indexShownFor(one: KnownPicture, pictures: Pictures): number {
    const upToThis = this.#known.slice(0, this.#known.indexOf(one) + 1);
    const ids = upToThis.reverse().flatMap(({ id, replacedBy }) => [id, replacedBy]);
    const shown = ids.find((id) => has(pictures, id));
    return Math.max(0, indexIn(pictures, shown));
  }

  /** Adds a picture to `#known`, right below the known picture that lies above it. */
  #addToKnown(picture: Picture): KnownPicture {
    const above = this.before.slice(indexIn(this.before, picture.id)).find(this.#isKnown);
    const known = { ...picture };
    this.#known.splice(above ? indexIn(this.#known, above.id) : this.#known.length, 0, known);
    return known;
  }

  /**
   * Returns the picture that a keyframe selects. It may be a deleted picture, in place of which another one is shown.
   */
  selectedBy({ v, deletedPicture }: Choice): KnownPicture | undefined {
    const last = Math.max(0, this.before.length - 1);
    const picture = this.before[util.clamp(Math.round(Number(v) || 0), 0, last)];
    const deleted = this.#known.find(({ id }) => id === deletedPicture);
    // If the index has changed, the user has selected another picture since.
    const isSame = deleted && this.#indexShownFor(deleted, this.before) === v;
    // If the replacement of a deleted picture is deleted too, the keyframe refers to the replacement from now on.
    const isReplacementLost = picture && picture.id === deleted?.replacedBy && !this.#isThere(picture);
    if (isSame && !isReplacementLost) return deleted;
    return picture && (this.#known.find(({ id }) => id === picture.id) ?? this.#addToKnown(picture));
  }

  /**
   * If the user has changed the order of the pictures, each keyframe selects the picture that is now at the same
   * position.
   */
  #reorder(): void {
    // A picture that is listed several times has replaced several others, so it has no old position.
    const isListedOnce = ({ id }: Picture) => this.before.filter((one) => one.id === id).length === 1;
    const places = this.#known.filter((one) => this.#isThere(one) && isListedOnce(one));
    const pictures = this.now.filter(({ id }) => has(places, id)).map(({ id, name }) => ({ id, name }));
    const pictureAtPlace = new Map(places.map(({ id }, i) => [id, pictures[i]!]));
    for (const one of this.#known) {
      Object.assign(one, pictureAtPlace.get(one.id));
      const replacement = pictureAtPlace.get(one.replacedBy ?? "");
      if (replacement) one.replacedBy = replacement.id;
      if (this.#isThere(one)) delete one.replacedBy;
    }
  }

  /** Sorts `#known` like the present pictures, because a deleted picture may have returned at another position. */
  #sort(): void {
    const old = this.#known;
    this.#known = old.filter(this.#isThere).sort((a, b) => indexIn(this.now, a.id) - indexIn(this.now, b.id));
    for (const [i, one] of old.entries())
      if (!this.#isThere(one)) this.#known.splice(this.#known.indexOf(old[i - 1]!) + 1, 0, one);
  }

  /** Returns the id of the nearest known picture above the given one that still exists. */
  #above(id: string, pictures: Pictures): string | undefined {
    const above = pictures.slice(indexIn(pictures, id) + 1);
    return above.find((one) => this.#isKnown(one) && this.#isThere(one))?.id;
  }

  /** Whether the edit has added the picture, or moved it past a known one. */
  #isAddedOrMoved({ id }: Picture): boolean {
    const others = this.now.filter((one) => has(this.before, one.id));
    return !has(this.before, id) || this.#above(id, this.before) !== this.#above(id, others);
  }

  /** Returns the deleted picture that the new one replaces. */
  #pictureReplacedBy = (picture: Picture) => this.#known.find(({ replacedBy }) => replacedBy === picture.id);

  /** Returns the deleted pictures that nothing replaces. */
  #missing = (): KnownPicture[] =>
    this.#known.filter((one) => !this.#isThere(one) && !has(this.now, one.replacedBy));

  /** Lets new pictures replace deleted ones with the same name. */
  #replaceByName(): void {
    for (const missing of this.#missing()) {
      const added = this.now.filter((one) => !this.#isKnown(one) && !this.#pictureReplacedBy(one));
      const namesake = added.sort(byAge).find(({ name }) => name && name === missing.name);
      if (namesake) missing.replacedBy = namesake.id;
    }
  }

  /**
   * Whether the new picture `picture` replaces the deleted picture `missing`. It does so if it lies where the deleted
   * picture was, and if the last edit has added or moved the new picture or deleted the old one.
   *
   * A new picture above all older ones replaces nothing, because the user may only have added one more picture. If no
   * older picture is left, it replaces the deleted one.
   */
  #isInPlaceOf(missing: Picture, picture: Picture): boolean {
    const isBeside = this.#above(picture.id, this.now) === this.#above(missing.id, this.#known);
    if (this.#isKnown(picture) || !isBeside) return false;
    const isAddedOrMoved = this.#isAddedOrMoved(picture);
    // A picture that already replaces another deleted picture can replace this one only if the user has moved it, and
    // only if it doesn't have the other picture's name.
    const replaced = this.#pictureReplacedBy(picture);
    if (replaced && (!isAddedOrMoved || replaced.name === picture.name)) return false;
    if (!this.now.some(this.#isKnown)) return true;
    const above = this.now.slice(indexIn(this.now, picture.id)).filter(this.#isKnown);
    const isBelowOlder = above.some((one) => byAge(one, picture) < 0);
    return isBelowOlder && (isAddedOrMoved || has(this.before, missing.id));
  }

  /** Lets new pictures replace deleted ones at the same position. */
  #replaceByPosition(): void {
    const taken = new Set<Picture>();
    const isAnyLeft = this.now.some(this.#isKnown);
    for (const missing of this.#missing()) {
      const candidates = this.now.filter((one) => !taken.has(one) && this.#isInPlaceOf(missing, one));
      const wasAt = indexIn(this.before, missing.id);
      // If several pictures fit, the one above the deleted picture replaces it, because new layers are added above the
      // selected layer.
      const above = candidates.find(({ id }) => isAnyLeft && indexIn(this.before, id) > wasAt);
      const picture = above ?? candidates[0];
      if (!picture) continue;
      delete this.#pictureReplacedBy(picture)?.replacedBy;
      missing.replacedBy = picture.id;
      taken.add(picture);
    }
  }

  /**
   * Returns the new list of known pictures. Deleted pictures stay in the list only if a keyframe selects them
   * (`selected`).
   */
  update(selected: readonly (KnownPicture | undefined)[]): KnownPicture[] {
    this.#known = this.#known.filter((one) => this.#isThere(one) || selected.includes(one));
    this.#reorder();
    this.#sort();
    this.#replaceByName();
    this.#replaceByPosition();
    return this.#known;
  }

  /** Makes the keyframe select the picture, or the one that is shown instead if the picture was deleted. */
  select(choice: Choice, picture: KnownPicture): void {
    choice.v = this.#indexShownFor(picture, this.now);
    if (this.#isThere(picture)) delete choice.deletedPicture;
    else choice.deletedPicture = picture.id;
  }
}

/**
 * Adapts keyframes (`choices`) after pictures of a switch layer were added, deleted, moved or renamed. `before` and
 * `now` are the pictures before and after the edit, from bottom to top. `known` is the result of the last call. At the
 * first call, it contains all pictures.
 *
 * - If the order of known pictures changes, each keyframe selects the picture that is now at the same position. New
 *   pictures aren't known until a keyframe selects them, so they can be moved without changing what is selected.
 *
 * - If a picture is deleted, its keyframes select the picture below it, until the deleted picture returns or a new one
 *   replaces it. A new picture replaces it if it has the same name, or if the user puts it where the deleted one was,
 *   below an older picture.
 */
export function followPictures(
  choices: readonly Choice[],
  before: readonly Picture[],
  now: readonly Picture[],
  known: readonly KnownPicture[],
): KnownPicture[] {
  const comparison = new PictureComparison(known, before, now);
  const selected = choices.map((choice) => comparison.selectedBy(choice));
  const all = comparison.update(selected);
  for (const [i, choice] of choices.entries()) if (selected[i]) comparison.select(choice, selected[i]);
  return all;
}
