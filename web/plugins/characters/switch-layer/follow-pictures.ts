import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import type { KnownPicture } from "../switch-layer-api";

/** Something that selects one of a switch layer's pictures by its index `v`, such as a keyframe. */
export type Choice = Pick<Keyframe, "v" | "deletedPicture">;

export type Picture = Pick<KnownPicture, "id" | "name">;

type Pictures = readonly Picture[];

/** A picture that the switch layer has after an edit. It is usually a layer, whose runtime data are `rt`. */
type PresentPicture = Picture & { rt?: { isCopy?: boolean } };

const indexIn = (pictures: Pictures, id: string | undefined): number =>
  pictures.findIndex((one) => one.id === id);
const has = (pictures: Pictures, id: string | undefined): boolean => indexIn(pictures, id) >= 0;

/**
 * Whether the picture has the name of the deleted one. If another picture had replaced the deleted one and was deleted
 * too, the name of that picture counts as well.
 */
const isNamedLike = ({ name }: Picture, deleted: KnownPicture): boolean =>
  name !== "" && (name === deleted.name || name === deleted.replacementName);

/**
 * Compares the pictures of a switch layer before and after an edit, and finds out which picture each keyframe must
 * select now. All lists are sorted from bottom to top.
 */
class PictureComparison {
  /**
   * The pictures that keyframes may have selected. A new picture is only added when a keyframe selects it. A deleted
   * picture stays at its old position: directly above the picture that was below it.
   */
  #knownPictures: KnownPicture[];
  /** Whether the layer has only new pictures now, because the user has deleted all others. */
  #areAllNew = false;

  constructor(
    known: readonly KnownPicture[],
    private readonly before: Pictures,
    private readonly now: readonly PresentPicture[],
  ) {
    const nameBefore = (id: string | undefined) => before.find((one) => one.id === id)?.name;
    const withNames = (one: KnownPicture): KnownPicture => {
      const named = { ...one, name: nameBefore(one.id) ?? one.name };
      const replacementName = has(now, one.replacedBy) ? undefined : nameBefore(one.replacedBy);
      return replacementName === undefined ? named : { ...named, replacementName };
    };
    // If one picture has replaced several others, `known` contains it several times. Only one of these entries is
    // kept.
    const different = known.filter(({ id }, i) => indexIn(known, id) === i);
    this.#knownPictures = different.map(withNames);
  }

  #isThere = ({ id }: Picture): boolean => has(this.now, id);
  #isKnown = ({ id }: Picture): boolean => has(this.#knownPictures, id);

  /**
   * Returns the index in `pictures` of the picture that is visible if a keyframe selects `selected`. This is `selected`
   * itself or, if it was deleted, its replacement, or else the nearest picture below it.
   */
  #indexShownFor(one: KnownPicture, pictures: Pictures): number {
    const upToThis = this.#knownPictures.slice(0, this.#knownPictures.indexOf(one) + 1);
    const ids = upToThis.reverse().flatMap(({ id, replacedBy }) => [id, replacedBy]);
    const shown = ids.find((id) => has(pictures, id));
    return Math.max(0, indexIn(pictures, shown));
  }

  /**
   * Adds a picture that a keyframe selects for the first time to `#knownPictures`, right below the known picture that
   * lies above it.
   */
  #addToKnown({ id, name }: Picture): KnownPicture {
    const above = this.before.slice(indexIn(this.before, id)).find(this.#isKnown);
    const known = { id, name };
    this.#knownPictures.splice(
      above ? indexIn(this.#knownPictures, above.id) : this.#knownPictures.length,
      0,
      known,
    );
    return known;
  }

  /**
   * Returns the picture that a keyframe selects. This may be a deleted picture, although the layer shows another one
   * in its place.
   */
  selectedBy({ v, deletedPicture }: Choice): KnownPicture | undefined {
    const deleted = this.#knownPictures.find(({ id }) => id === deletedPicture);
    // `v` is then the index of the picture that is shown in place of the deleted one. If `v` is another index, the
    // user has selected another picture since.
    if (deleted && this.#indexShownFor(deleted, this.before) === v) return deleted;
    const last = Math.max(0, this.before.length - 1);
    const picture = this.before[util.clamp(Math.round(Number(v) || 0), 0, last)];
    return picture && (this.#knownPictures.find(({ id }) => id === picture.id) ?? this.#addToKnown(picture));
  }

  /**
   * If the user has changed the order of the pictures, each keyframe selects the picture that is now at the same
   * position.
   */
  #reorder(): void {
    // A picture that has replaced several others is listed several times in `before`, so it has no single old
    // position.
    const isListedOnce = ({ id }: Picture) => this.before.filter((one) => one.id === id).length === 1;
    const stillThere = this.#knownPictures.filter((one) => this.#isThere(one) && isListedOnce(one));
    const pictures = this.now.filter(({ id }) => has(stillThere, id)).map(({ id, name }) => ({ id, name }));
    for (const [i, known] of stillThere.entries()) Object.assign(known, pictures[i]);
  }

  /**
   * Sorts the known pictures in the order of the present ones, because a deleted picture may have returned at another
   * position.
   */
  #sort(): void {
    const old = this.#knownPictures;
    this.#knownPictures = old
      .filter(this.#isThere)
      .sort((a, b) => indexIn(this.now, a.id) - indexIn(this.now, b.id));
    for (const [i, one] of old.entries())
      if (!this.#isThere(one))
        this.#knownPictures.splice(this.#knownPictures.indexOf(old[i - 1]!) + 1, 0, one);
  }

  /**
   * Returns the known picture with the same id. If the given picture is the replacement of a deleted one, returns the
   * deleted one.
   */
  #knownPictureFor = ({ id }: Picture): KnownPicture | undefined =>
    this.#knownPictures.find((one) => one.id === id) ??
    this.#knownPictures.find(({ replacedBy }) => replacedBy === id);

  /**
   * Returns the known pictures that lie above the given one in `pictures` and still exist. If a new picture has
   * replaced a deleted one, the list contains the deleted one instead.
   */
  #knownPicturesAbove = (pictures: Pictures, { id }: Picture): KnownPicture[] =>
    pictures
      .slice(indexIn(pictures, id) + 1)
      .filter(this.#isThere)
      .flatMap((one) => this.#knownPictureFor(one) ?? []);

  /** Whether the user has moved the picture past another one that keyframes may have selected. */
  #isMoved(picture: Picture): boolean {
    const [before, now] = [this.before, this.now].map((pictures) =>
      this.#knownPicturesAbove(pictures, picture),
    );
    return has(this.before, picture.id) && before!.length !== now!.length;
  }

  /** Returns the deleted picture that the new one replaces. */
  #pictureReplacedBy = ({ id }: Picture) => this.#knownPictures.find(({ replacedBy }) => replacedBy === id);

  /** Whether the picture has replaced a deleted one because it has the same name. */
  #hasReplacedNamesake(picture: Picture): boolean {
    const replaced = this.#pictureReplacedBy(picture);
    return replaced !== undefined && isNamedLike(picture, replaced);
  }

  /** Whether the user has given the picture its name in this edit. A copy gets its name by itself. */
  #isNamedNow({ id, name, rt }: PresentPicture): boolean {
    const old = this.before.find((one) => one.id === id);
    return old ? old.name !== name : !rt?.isCopy;
  }

  /** Returns the new picture with the name of the deleted one, even if another picture has taken its place. */
  #newNamesakeOf = (deleted: KnownPicture): Picture | undefined => {
    const replacement = this.now.find(({ id }) => id === deleted.replacedBy);
    if (replacement && isNamedLike(replacement, deleted)) return undefined;
    return this.now.find(
      (one) =>
        isNamedLike(one, deleted) &&
        !this.#isKnown(one) &&
        !this.#hasReplacedNamesake(one) &&
        (!replacement || this.#isNamedNow(one)),
    );
  };

  /** Whether the new picture lies between the same known pictures as the deleted one did. */
  #isInPlaceOf(deleted: KnownPicture, picture: Picture): boolean {
    const isShown = (one: KnownPicture) => this.#isThere(one) || has(this.now, one.replacedBy);
    const aboveDeleted = this.#knownPictures.slice(this.#knownPictures.indexOf(deleted) + 1);
    return this.#knownPicturesAbove(this.now, picture)[0] === aboveDeleted.find(isShown);
  }

  /**
   * Whether the picture was directly above or below the position `index` before the edit. Pictures between them that
   * were deleted too don't count.
   */
  #wasBeside(index: number, { id }: Picture): boolean {
    const own = indexIn(this.before, id);
    return !this.before.slice(Math.min(own, index) + 1, Math.max(own, index)).some(this.#isThere);
  }

  /**
   * Whether the user has put the new picture beside the deleted one, and not just added one more on top of all others.
   * `deletedIndex` is the old index of the picture that was deleted in this edit, or -1 if it was deleted earlier.
   */
  #isMeantAsReplacement(picture: Picture, deleted: KnownPicture, deletedIndex: number): boolean {
    const isDeletedNow = deletedIndex >= 0;
    const isPutThere =
      this.#areAllNew ||
      !has(this.before, picture.id) ||
      this.#isMoved(picture) ||
      (isDeletedNow && this.#wasBeside(deletedIndex, picture));
    const above = this.now.slice(indexIn(this.now, picture.id) + 1);
    const isBelowOlder = above.some(({ id }) => Project.idNum(id) < Project.idNum(picture.id));
    // The user may have deleted all pictures and now draws them again, one by one.
    const isDrawnAgain = !has(this.before, picture.id) && !this.now.some(this.#isKnown);
    const isDrawingAllAgain = !deleted.replacedBy && (this.#areAllNew || isDrawnAgain);
    return isPutThere && (isBelowOlder || isDrawingAllAgain);
  }

  /**
   * Whether a new picture can replace a deleted one by its place. It can replace only one deleted picture. But if the
   * user moves it to the place of another deleted picture, it may replace that one instead.
   */
  #isFree = (picture: Picture): boolean =>
    !this.#isKnown(picture) &&
    (!this.#pictureReplacedBy(picture) || (!this.#hasReplacedNamesake(picture) && this.#isMoved(picture)));

  /** Returns the new picture that the user has put into the place of the deleted one. */
  #newPictureInPlaceOf = (deleted: KnownPicture): Picture | undefined => {
    if (has(this.now, deleted.replacedBy)) return undefined;
    // If the deleted picture had a replacement, this may be the one that the user has deleted now.
    const deletedIndex = Math.max(indexIn(this.before, deleted.id), indexIn(this.before, deleted.replacedBy));
    const fitting = this.now.filter(
      (one) =>
        this.#isFree(one) &&
        this.#isMeantAsReplacement(one, deleted, deletedIndex) &&
        this.#isInPlaceOf(deleted, one),
    );
    // If several new pictures fit, choose one that was added in this edit, or else the one above the deleted picture,
    // because new layers are added above the selected one.
    return (
      fitting.find(({ id }) => !has(this.before, id)) ??
      fitting.find(({ id }) => indexIn(this.before, id) > deletedIndex) ??
      fitting[0]
    );
  };

  /**
   * Returns the new list of the pictures that keyframes may have selected. Deleted pictures stay in the list only if
   * a keyframe still selects them (`selected`). Also finds out which new pictures replace deleted ones
   * (`replacedBy`).
   */
  update(selected: readonly (KnownPicture | undefined)[]): KnownPicture[] {
    this.#knownPictures = this.#knownPictures.filter((one) => this.#isThere(one) || selected.includes(one));
    this.#reorder();
    this.#sort();
    for (const one of this.#knownPictures.filter(this.#isThere)) {
      delete one.replacedBy;
      delete one.replacementName;
    }
    this.#areAllNew = !this.now.some(this.#knownPictureFor);
    for (const findReplacement of [this.#newNamesakeOf, this.#newPictureInPlaceOf]) {
      for (const deleted of this.#knownPictures) {
        const picture = this.#isThere(deleted) ? undefined : findReplacement(deleted);
        if (!picture) continue;
        delete this.#pictureReplacedBy(picture)?.replacedBy;
        deleted.replacedBy = picture.id;
      }
    }
    return this.#knownPictures;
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
 * `now` are the pictures before and after the edit, from bottom to top. `known` contains the pictures that keyframes
 * may have selected: at the first call all pictures, later the result of the last call.
 *
 * - If the user changes the order of known pictures, each keyframe selects the picture that is now at the same
 *   position. A new picture that no keyframe has selected yet can be moved without changing what the keyframes select.
 *
 * - If a picture is deleted, its keyframes select the picture below it, until the deleted picture returns or a new one
 *   replaces it.
 *
 * - A new picture replaces a deleted one if it has the same name. Otherwise, the new picture directly above or below
 *   the deleted one replaces it, or one that the user puts there later, below an older picture. If the user draws all
 *   pictures again, they replace the deleted ones in their order.
 */
export function followPictures(
  choices: readonly Choice[],
  before: readonly Picture[],
  now: readonly PresentPicture[],
  known: readonly KnownPicture[],
): KnownPicture[] {
  const comparison = new PictureComparison(known, before, now);
  const selected = choices.map((choice) => comparison.selectedBy(choice));
  const all = comparison.update(selected);
  for (const [i, choice] of choices.entries()) if (selected[i]) comparison.select(choice, selected[i]);
  return all;
}
