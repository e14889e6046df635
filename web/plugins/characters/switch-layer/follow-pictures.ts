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

/** Whether an older picture lies above the given one. Layers are numbered in the order in which they were created. */
const isBelowOlder = ({ id }: Picture, pictures: Pictures): boolean =>
  pictures.slice(indexIn(pictures, id) + 1).some((above) => Project.idNum(above.id) < Project.idNum(id));

/**
 * The pictures that keyframes may have selected, from bottom to top, including deleted ones. All other pictures are
 * called new: the user has added them, and no keyframe has selected them yet.
 */
class KnownPictures {
  #list: KnownPicture[];
  #present: Pictures = [];
  /** Index of the present picture that is shown for each known one. */
  #shown = new Map<KnownPicture, number>();
  /** For each new picture that lies in the place of a deleted one: the deleted one. It has no replacement yet. */
  #inPlaceOf = new Map<Picture, KnownPicture>();

  constructor(known: readonly KnownPicture[], present: Pictures) {
    // If pictures were merged into one, `known` contains it several times.
    this.#list = known.filter(({ id }, i) => indexIn(known, id) === i).map((one) => ({ ...one }));
    this.#show(present);
  }

  /** Returns the known picture that the given one is or replaces. */
  #knownFor = ({ id }: Picture): KnownPicture | undefined =>
    this.#list.find((one) => one.id === id) ?? this.#list.find(({ replacedBy }) => replacedBy === id);

  /** Returns the index of the known picture or, if it was deleted, of its replacement. */
  #indexOf = ({ id, replacedBy }: KnownPicture): number =>
    Math.max(indexIn(this.#present, id), indexIn(this.#present, replacedBy));

  /**
   * Whether a new picture may replace a deleted one because it lies in its place. If it lies above all older pictures,
   * the user may have added it for later. But if no old picture is left, the user has drawn all of them again.
   */
  #mayReplace = (picture: Picture, present: Pictures): boolean =>
    isBelowOlder(picture, present) || !this.#list.some(({ id }) => has(present, id));

  /** Sorts the known pictures like the present ones. Deleted ones stay above the picture that was below them. */
  #sort(): void {
    const old = this.#list;
    const isThere = (one: KnownPicture) => this.#indexOf(one) >= 0;
    this.#list = old.filter(isThere).sort((a, b) => this.#indexOf(a) - this.#indexOf(b));
    for (const [i, one] of old.entries())
      if (!isThere(one)) this.#list.splice(this.#list.indexOf(old[i - 1]!) + 1, 0, one);
  }

  /**
   * Finds out which of the present pictures is shown for each known one. The place of a deleted picture is directly
   * above the one that is shown for the known picture below it. If no new picture there may replace it, the lower one is
   * shown for both.
   */
  #show(present: Pictures): void {
    this.#present = present;
    for (const one of this.#list) one.name = present.find(({ id }) => id === one.id)?.name ?? one.name;
    this.#sort();
    this.#shown.clear();
    this.#inPlaceOf.clear();
    let [last, shown] = [-1, 0];
    for (const one of this.#list) {
      const index = this.#indexOf(one);
      const next = present[last + 1];
      if (index >= 0) shown = last = index;
      else if (next && !this.#knownFor(next)) {
        last++;
        this.#inPlaceOf.set(next, one);
        if (this.#mayReplace(next, present)) shown = last;
      }
      this.#shown.set(one, shown);
    }
  }

  /** Returns the known picture that a keyframe selects. A new picture becomes known when it is selected. */
  selectedBy({ v, deletedPicture }: Choice): KnownPicture | undefined {
    const deleted = this.#list.find(({ id }) => id === deletedPicture);
    // If the index has changed, the user has selected another picture since.
    if (deleted && this.#shown.get(deleted) === v) return deleted;
    const index = util.clamp(Math.round(Number(v) || 0), 0, Math.max(0, this.#present.length - 1));
    const picture = this.#present[index];
    if (picture && !this.#knownFor(picture)) {
      const replaced = this.#list.find((one) => this.#shown.get(one) === index);
      if (replaced) replaced.replacedBy = picture.id;
      else this.#list.push({ id: picture.id, name: picture.name });
      this.#show(this.#present);
    }
    return picture && this.#knownFor(picture);
  }

  /**
   * Whether it is clear which deleted picture the new one replaces. If more new pictures than deleted ones lie there,
   * the user may be about to delete further ones.
   */
  #isClear(picture: Picture): boolean {
    const next = this.#present[this.#present.indexOf(picture) + 1];
    return !next || this.#knownFor(next) !== undefined || (this.#inPlaceOf.has(next) && this.#isClear(next));
  }

  /**
   * New pictures that lie in the places of deleted ones replace these for good, so that other new pictures can't take
   * the places later.
   */
  #keepPlaces(now: Pictures): void {
    for (const [picture, deleted] of this.#inPlaceOf)
      if (this.#isClear(picture) && [this.#present, now].some((all) => this.#mayReplace(picture, all)))
        deleted.replacedBy = picture.id;
  }

  /** Whether the user has given the picture its name in this edit. A copy gets the name of its original by itself. */
  #isNamedNow({ id, name, rt }: PresentPicture): boolean {
    const old = this.#present.find((one) => one.id === id);
    return old ? old.name !== name : !rt?.isCopy;
  }

  /**
   * Returns the new picture that has the name of the deleted one. If one with another name has replaced that already,
   * only a picture that is named now can take its place.
   */
  #newNamesake({ name, replacedBy }: KnownPicture, now: readonly PresentPicture[]): Picture | undefined {
    const replacement = now.find(({ id }) => id === replacedBy);
    if (name === "" || replacement?.name === name) return undefined;
    const isFree = (one: Picture) => this.#knownFor(one)?.name !== name;
    return now.find((one) => one.name === name && isFree(one) && (!replacement || this.#isNamedNow(one)));
  }

  /** If the picture is deleted now, returns the new one directly above it, because new layers are added there. */
  #newAbove(deleted: KnownPicture, now: Pictures): Picture | undefined {
    const index = this.#indexOf(deleted);
    const [above, next] = this.#present.slice(index + 1);
    if (index < 0 || has(now, this.#present[index]!.id) || !above || this.#knownFor(above)) return undefined;
    // If the picture below was deleted too, several new ones in a row replace both in their order.
    const below = this.#list[this.#list.indexOf(deleted) - 1];
    const isRow = below && this.#indexOf(below) < 0 && next && !this.#knownFor(next);
    return !isRow && has(now, above.id) && isBelowOlder(above, now) ? above : undefined;
  }

  /** Finds the new pictures that have the names of deleted ones, or lay directly above those that are deleted now. */
  #findReplacements(now: readonly PresentPicture[]): void {
    for (const one of this.#list) {
      const isPresent = has(now, one.id);
      const replacement = isPresent ? undefined : (this.#newNamesake(one, now) ?? this.#newAbove(one, now));
      if (replacement) delete this.#knownFor(replacement)?.replacedBy;
      if (isPresent || replacement) one.replacedBy = replacement?.id;
    }
    // As soon as all old pictures are replaced, the new ones count as old.
    if (this.#list.every(({ id, replacedBy }) => !has(now, id) && has(now, replacedBy)))
      for (const one of this.#list) Object.assign(one, { id: one.replacedBy, replacedBy: undefined });
  }

  /** Adapts the list after an edit. `now` contains the pictures that are present now. */
  update(now: readonly PresentPicture[]): void {
    const before = this.#present;
    // Pasted pictures had no position before, and merged ones had several.
    const hadPosition = (id: string | undefined) => before.filter((one) => one.id === id).length === 1;
    const old = this.#list.filter(({ id }) => hadPosition(id) && has(now, id));
    const isReordered = old.some(({ id }, i) => i > 0 && indexIn(now, id) < indexIn(now, old[i - 1]!.id));
    // If the user only moves a new picture, it may be on its way past the place of a deleted one.
    const isNewMoved = !isReordered && now.length === before.length && now.every(({ id }) => has(before, id));
    if (!isNewMoved) this.#keepPlaces(now);
    this.#findReplacements(now);
    this.#present = now;
    if (isReordered)
      this.#keepPositions(this.#list.filter((one) => hadPosition(now[this.#indexOf(one)]?.id)));
    this.#show(now);
  }

  /** If known pictures change their order, keyframes select the picture that is now at the same position. */
  #keepPositions(moved: readonly KnownPicture[]): void {
    const sorted = moved.map((one) => ({ ...one })).sort((a, b) => this.#indexOf(a) - this.#indexOf(b));
    for (const [i, one] of moved.entries()) Object.assign(one, { replacedBy: undefined }, sorted[i]);
  }

  /** Makes the keyframe select the known picture, or the one that is shown for it. */
  select(choice: Choice, known: KnownPicture): void {
    choice.v = this.#shown.get(known)!;
    if (has(this.#present, known.id)) delete choice.deletedPicture;
    else choice.deletedPicture = known.id;
  }

  /** Returns the list to store. Deleted pictures are only needed as long as a keyframe selects them. */
  toStore(selected: readonly (KnownPicture | undefined)[]): KnownPicture[] {
    return this.#list.filter((one) => this.#indexOf(one) >= 0 || selected.includes(one));
  }
}

/**
 * Adapts keyframes (`choices`) after pictures of a switch layer were added, deleted, moved or renamed. `before` and
 * `now` are the pictures before and after the edit, from bottom to top. `known` contains the pictures that keyframes
 * may have selected: at the first call all pictures, later the result of the last call.
 *
 * - If a picture is deleted, its keyframes select the picture below it, until it is pasted again or replaced.
 *
 * - A new picture replaces a deleted one if it has the same name, or if it lies in its place, below an older picture.
 *   If no old picture is left, the new ones replace them in their order.
 *
 * - If the user changes the order of known pictures, keyframes select the picture that is now at the same position. New
 *   pictures can be moved without changing what keyframes select.
 */
export function followPictures(
  choices: readonly Choice[],
  before: Pictures,
  now: readonly PresentPicture[],
  known: readonly KnownPicture[],
): KnownPicture[] {
  const pictures = new KnownPictures(known, before);
  const selected = choices.map((choice) => pictures.selectedBy(choice));
  pictures.update(now);
  for (const [i, choice] of choices.entries()) if (selected[i]) pictures.select(choice, selected[i]);
  return pictures.toStore(selected);
}
