import { util } from "../../../core/util";
import type { FileSection } from "../library-api";
import type { CustomMotion } from "../own-motions-api";
import { readMotions } from "./packs";
import { refreshPresetsPaint } from "./templates/box";
import { loadCustomMotions, upsert } from "./templates/store";

const isMotion = (one: unknown): one is CustomMotion =>
  util.isRecord(one) && typeof one["id"] === "string" && Array.isArray(one["tracks"]);

/**
 * Reads the motions of one pack from a library file. The file has no header for the pack, so name, author and
 * description are taken from the first motion.
 */
function packOf(packId: string, motions: readonly CustomMotion[]): CustomMotion[] {
  const { packName = packId, packAuthor: author = "", packDescription: description = "" } = motions[0]!;
  const pack = { format: "", version: 1, createdAt: "", packId, packName, author, description };
  return readMotions(pack, motions);
}

/** Includes the character animations that the user has recorded, such as a special walk, in library files. */
export const motionsSection: FileSection = {
  id: "customMotions",
  order: 10,
  save: loadCustomMotions,
  async load(value, isDamaged) {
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
    for (const [id, list] of packs) stored &&= Boolean(upsert(packOf(id, list), id));
    const own = motions
      .filter(({ packId }) => !packId)
      .map((motion) => ({ style: "custom" as const, ...motion }));
    stored &&= !own.length || Boolean(upsert(own));
    refreshPresetsPaint();
    return stored ? `${motions.length} động tác` : null;
  },
};
