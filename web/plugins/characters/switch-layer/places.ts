import type { Keyframe } from "../../../core/records";
import { util } from "../../../core/util";

/** Something that selects one of a switch layer's pictures by its index `v`, such as a keyframe. */
export type Choice = Pick<Keyframe, "v" | "deletedPicture">;

type Ids = readonly string[];

/** Returns the last id before position `end` of `places` that `ids` also contains. */
const lastBefore = (places: Ids, end: number, ids: Ids): string =>
  places.slice(0, end).findLast((id) => ids.includes(id)) ?? "";

/** Returns the index of the picture that is shown instead of a deleted one: the one before it. */
const indexInstead = (deleted: string, places: Ids, ids: Ids): number =>
  Math.max(0, ids.indexOf(lastBefore(places, places.indexOf(deleted), ids)));

/** Returns the id of the selected picture, even if it was deleted. */
function selectedId({ v, deletedPicture: deleted }: Choice, places: Ids, ids: Ids): string | undefined {
  const index = util.clamp(Math.round(Number(v) || 0), 0, Math.max(0, ids.length - 1));
  // If the index is another one, something else was selected since.
  const isMeant = deleted && places.includes(deleted) && index === indexInstead(deleted, places, ids);
  return isMeant ? deleted : ids[index];
}

/** Returns the places of all pictures that have or had a meaning for the choices, in the order of `ids`. */
function arranged(places: Ids, ids: Ids, selected: ReadonlySet<string | undefined>): string[] {
  const list = ids.filter((id) => places.includes(id) || selected.has(id));
  for (const [i, id] of places.entries())
    if (!list.includes(id) && selected.has(id))
      list.splice(list.indexOf(lastBefore(places, i, list)) + 1, 0, id);
  return list;
}

/**
 * Finds the new pictures that stand where deleted ones stood, and writes them into `places` instead. New are those that
 * `places` doesn't contain: they were added later, and nothing has selected them yet.
 */
function replaceDeleted(places: string[], ids: Ids): Map<string, string> {
  const successors = new Map<string, string>();
  for (const [i, id] of places.entries()) {
    if (ids.includes(id)) continue;
    const start = ids.indexOf(lastBefore(places, i, ids)) + 1;
    const next = places.slice(i + 1).find((one) => ids.includes(one));
    const between = ids.slice(start, next === undefined ? ids.length : ids.indexOf(next));
    const successor = between.find((one) => !places.includes(one));
    if (!successor) continue;
    places[i] = successor;
    successors.set(id, successor);
  }
  return successors;
}

/**
 * Call this after pictures were added, deleted or moved. Each choice then selects the same picture as before, wherever
 * this stands now. If it was deleted, a new picture in its place is selected, or the one before it until there is one.
 *
 * `before` and `now` contain the ids of the pictures. `places` is the result of the last call: the pictures that
 * choices may mean, including deleted ones.
 */
export function followPictures(choices: readonly Choice[], before: Ids, now: Ids, places: Ids): string[] {
  const selected = choices.map((choice) => selectedId(choice, places, before));
  const old = arranged(places, before, new Set(selected));
  const successors = replaceDeleted(old, now);
  const meant = selected.map((id) => successors.get(id ?? "") ?? id);
  const next = arranged(old, now, new Set(meant));
  for (const [i, choice] of choices.entries()) {
    const id = meant[i];
    if (id === undefined) continue;
    const isHere = now.includes(id);
    choice.v = isHere ? now.indexOf(id) : indexInstead(id, next, now);
    if (isHere) delete choice.deletedPicture;
    else choice.deletedPicture = id;
  }
  return next;
}
