/*
 * Carries the motion templates into library files and back, and merges the motions saved with a
 * character when its item is read again. Loading splits the list: motions with a pack id go
 * through storePack, one pack at a time, and the rest go to the store directly. Each step runs
 * only if those before it could be stored.
 */
import { util } from "../../../core/util";
import type { PackHead } from "../../../shell/packs";
import type { FileSection } from "../library-api";
import type { CustomMotion } from "../own-motions-api";
import { storePack } from "./packs";
import { motionsOf } from "./saved/state";
import { refreshPresetsPaint } from "./templates/box";
import { loadCustomMotions, upsert } from "./templates/store";

const isMotion = (one: unknown): one is CustomMotion =>
  util.isRecord(one) && typeof one["id"] === "string" && Array.isArray(one["tracks"]);

/**
 * Returns the header of a motion pack. Library files don't store it, so it is made from the data in the pack's first
 * motion.
 */
function headOf(packId: string, first: CustomMotion): PackHead {
  const { packName = packId, packAuthor: author = "", packDescription: description = "" } = first;
  return { format: "", version: 1, createdAt: "", packId, packName, author, description };
}

/** Includes the character animations that the user has recorded, such as a special walk, in library files. */
export const motionsSection: FileSection = {
  id: "customMotions",
  order: 10,
  save: loadCustomMotions,
  async load(value, isDamaged) {
    // If isDamaged is set, what is already stored wins: a motion is left out if its id or its
    // whole pack is present. Otherwise the list is empty and nothing is filtered out.
    const present = isDamaged ? loadCustomMotions() : [];
    const isPresent = ({ id, packId }: CustomMotion) =>
      present.some((motion) => motion.id === id || (packId && motion.packId === packId));
    const motions = Array.isArray(value) ? value.filter(isMotion).filter((motion) => !isPresent(motion)) : [];
    if (!motions.length) return null;
    const packs = new Map<string, CustomMotion[]>();
    for (const motion of motions) {
      if (motion.packId) packs.set(motion.packId, [...(packs.get(motion.packId) ?? []), motion]);
    }
    let stored = true;
    // After the first pack that can't be stored, the &&= skips the remaining ones. Packs stored
    // before it stay.
    for (const [id, list] of packs) stored &&= Boolean(storePack(headOf(id, list[0]!), list));
    const own = motions
      .filter(({ packId }) => !packId)
      .map((motion) => ({ style: "custom" as const, ...motion }));
    stored &&= !own.length || Boolean(upsert(own));
    refreshPresetsPaint();
    return stored ? `${motions.length} động tác` : null;
  },
  keepNewer(item, stored) {
    // For equal ids, the item's motion wins. With mo1 and mo2 in the item and mo2 and mo3 in the
    // store, the result is mo1, mo2 and mo3.
    const ids = new Set(motionsOf(item).map(({ id }) => id));
    const newer = motionsOf(stored).filter(({ id }) => !ids.has(id));
    if (newer.length) item.motions = [...motionsOf(item), ...newer];
  },
};
