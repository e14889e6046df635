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
  /** Whether the edit has left neither a known picture nor one that had replaced a known one. */
  #areAllNew = false;

  constructor(
    known: readonly KnownPicture[],
    private readonly before: Pictures,
    private readonly now: Pictures,
  ) {
    const nameOf = ({ id, name, replacedBy }: KnownPicture) => {
      // A deleted picture may have been replaced by another one. If the user deletes the replacement too and draws a
      // new picture, the new one has the name of the replacement.
      const deletedLast = has(now, replacedBy) ? id : (replacedBy ?? id);
      return before.find((one) => one.id === deletedLast)?.name ?? name;
    };
    // If one layer has replaced several pictures, several entries have the id of this layer. Keep the first one.
    const different = known.filter(({ id }, i) => indexIn(known, id) === i);
    this.#known = different.map((one) => ({ ...one, name: nameOf(one) }));
  }

  #existsNow = ({ id }: Picture): boolean => has(this.now, id);
  #isKnown = ({ id }: Picture): boolean => has(this.#known, id);

  /**
   * Returns the index in `pictures` of the picture that is visible if a keyframe selects `selected`. This is `selected`
   * itself or, if it was deleted, its replacement, or else the nearest picture below it.
   */
  #indexShownFor(selected: KnownPicture, pictures: Pictures): number {
    const upToThis = this.#known.slice(0, this.#known.indexOf(selected) + 1);
    const ids = upToThis.reverse().flatMap(({ id, replacedBy }) => [id, replacedBy]);
    const shown = ids.find((id) => has(pictures, id));
    return Math.max(0, indexIn(pictures, shown));
  }

  /** Adds a picture to `#known`, directly below the next higher picture that is in this list. */
  #addToKnown({ id, name }: Picture): KnownPicture {
    const above = this.before.slice(indexIn(this.before, id)).find(this.#isKnown);
    const known = { id, name };
    this.#known.splice(above ? indexIn(this.#known, above.id) : this.#known.length, 0, known);
    return known;
  }

  /**
   * Returns the picture that a keyframe selects. A deleted picture stays selected, although another one is shown in its
   * place.
   */
  selectedBy({ v, deletedPicture }: Choice): KnownPicture | undefined {
    const deleted = this.#known.find(({ id }) => id === deletedPicture);
    // When a picture is deleted, its keyframes get the index of the picture that is shown instead. If a keyframe has
    // another index now, the user has selected another picture.
    if (deleted && this.#indexShownFor(deleted, this.before) === v) return deleted;
    const last = Math.max(0, this.before.length - 1);
    const picture = this.before[util.clamp(Math.round(Number(v) || 0), 0, last)];
    return picture && (this.#known.find(({ id }) => id === picture.id) ?? this.#addToKnown(picture));
  }

  /**
   * If the user has changed the order of the pictures, each keyframe selects the picture that is now at the same
   * position.
   */
  #reorder(): void {
    // A picture that has replaced several deleted ones appears several times in `before`, so it has no single old
    // position.
    const isListedOnce = ({ id }: Picture) => this.before.filter((one) => one.id === id).length === 1;
    const places = this.#known.filter((one) => this.#existsNow(one) && isListedOnce(one));
    const pictures = this.now.filter(({ id }) => has(places, id)).map(({ id, name }) => ({ id, name }));
    for (const [i, place] of places.entries()) Object.assign(place, pictures[i]);
  }

  /**
   * Puts `#known` into the order that the pictures have now. A deleted picture that was restored may be at another
   * position than before.
   */
  #sort(): void {
    const old = this.#known;
    this.#known = old
      .filter(this.#existsNow)
      .sort((a, b) => indexIn(this.now, a.id) - indexIn(this.now, b.id));
    for (const [i, one] of old.entries())
      if (!this.#existsNow(one)) this.#known.splice(this.#known.indexOf(old[i - 1]!) + 1, 0, one);
  }

  /** Returns the known picture that the given one is, or that it has replaced. */
  #knownAs = ({ id }: Picture): KnownPicture | undefined =>
    this.#known.find((one) => one.id === id) ?? this.#known.find(({ replacedBy }) => replacedBy === id);

  /** Returns the entries of `#known` for the pictures above the given one, without those that no longer exist. */
  #knownAbove = (pictures: Pictures, { id }: Picture): KnownPicture[] =>
    pictures
      .slice(indexIn(pictures, id) + 1)
      .filter(this.#existsNow)
      .flatMap((one) => this.#knownAs(one) ?? []);

  /** Whether the edit has moved the picture past another one that keyframes may select (a known picture). */
  #isMoved(picture: Picture): boolean {
    const [before, now] = [this.before, this.now].map((pictures) => this.#knownAbove(pictures, picture));
    return has(this.before, picture.id) && before!.length !== now!.length;
  }

  /** Returns the deleted picture that the given one has replaced. */
  #pictureReplacedBy = ({ id }: Picture) => this.#known.find(({ replacedBy }) => replacedBy === id);

  /**
   * Whether the new picture lies where the deleted one was, with an older picture above it. A new picture above all
   * older ones may be an addition and not a replacement, unless the user is drawing all pictures again.
   *
   * A picture that has replaced another counts as old as that one.
   */
  #isInPlaceOf(deleted: KnownPicture, picture: Picture): boolean {
    const above = this.#knownAbove(this.now, picture);
    const isOlder = ({ id }: Picture) => Project.idNum(id) < Project.idNum(picture.id);
    const isBelowOlder = above.some(isOlder) || (!deleted.replacedBy && !this.now.some(this.#isKnown));
    const isShown = (one: KnownPicture) => this.#existsNow(one) || has(this.now, one.replacedBy);
    return isBelowOlder && above[0] === this.#known.slice(this.#known.indexOf(deleted) + 1).find(isShown);
  }

  #newNamesakeOf = (deleted: Picture): Picture | undefined =>
    this.now.find(
      (one) => one.name && one.name === deleted.name && !this.#isKnown(one) && !this.#pictureReplacedBy(one),
    );

  #newPictureInPlaceOf = (deleted: Picture): Picture | undefined => {
    // The user may put a new picture in the place of one deleted picture, and later move it to the place of another
    // one.
    const isFree = (picture: Picture) => {
      const replaced = this.#pictureReplacedBy(picture);
      return !replaced || (replaced.name !== picture.name && this.#isMoved(picture));
    };
    const isDeletedNow = has(this.before, deleted.id) || this.#areAllNew;
    const fitting = this.now.filter(
      (one) =>
        !this.#isKnown(one) &&
        (isDeletedNow || !has(this.before, one.id) || this.#isMoved(one)) &&
        isFree(one) &&
        this.#isInPlaceOf(deleted, one),
    );
    // If several new pictures fit, choose the one above the deleted picture, because new layers are added above the
    // selected one.
    const wasAt = indexIn(this.before, deleted.id);
    return fitting.find(({ id }) => indexIn(this.before, id) > wasAt) ?? fitting[0];
  };

  /**
   * Returns the new list of the pictures that keyframes may select. Deleted pictures stay in the list only if a
   * keyframe still selects them (`selected`). Also finds out which new pictures replace deleted ones (`replacedBy`).
   */
  update(selected: readonly (KnownPicture | undefined)[]): KnownPicture[] {
    this.#known = this.#known.filter((one) => this.#existsNow(one) || selected.includes(one));
    this.#reorder();
    this.#sort();
    for (const one of this.#known) if (this.#existsNow(one)) delete one.replacedBy;
    this.#areAllNew = !this.now.some(this.#knownAs);
    for (const findReplacement of [this.#newNamesakeOf, this.#newPictureInPlaceOf]) {
      for (const deleted of this.#known) {
        if (this.#existsNow(deleted) || has(this.now, deleted.replacedBy)) continue;
        const picture = findReplacement(deleted);
        if (!picture) continue;
        delete this.#pictureReplacedBy(picture)?.replacedBy;
        deleted.replacedBy = picture.id;
      }
    }
    return this.#known;
  }

  /** Makes the keyframe select the picture, or the one that is shown instead if the picture was deleted. */
  select(choice: Choice, picture: KnownPicture): void {
    choice.v = this.#indexShownFor(picture, this.now);
    if (this.#existsNow(picture)) delete choice.deletedPicture;
    else choice.deletedPicture = picture.id;
  }
}

/**
 * Adapts the keyframes of a switch layer (`choices`) after pictures were added, deleted, moved or renamed. Each
 * keyframe selects a picture. `before` and `now`: the pictures before and after the edit, from bottom to top. `known`:
 * the pictures that keyframes have selected so far, as the last call has returned them. For the first call: all
 * pictures.
 *
 * - If the user changes the order of known pictures, each keyframe selects the picture that is now at the same
 *   position. A new picture that no keyframe has selected yet can be moved without changing what the keyframes select.
 *
 * - If a picture is deleted, its keyframes select the picture below it, until the deleted picture returns or a new one
 *   replaces it. A new picture replaces it if it has the same name, or if the user puts it where the deleted one was,
 *   below an older picture. If the user draws all pictures again, they replace the deleted ones in their order.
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
