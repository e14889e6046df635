import { stored } from "../../../../core/stored";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import type { CustomMotion } from "../../own-motions-api";

export const CUSTOM_STORE = "svl_custom_motions_v1";

/** Returns the stored motions. They are read each time, because another window may have changed them. */
export function loadCustomMotions(): CustomMotion[] {
  const list = stored.read(CUSTOM_STORE);
  return Array.isArray(list) ? list.filter((one) => util.isRecord(one) && typeof one["id"] === "string") : [];
}

export const findStoredMotion = (id: string): CustomMotion | null =>
  loadCustomMotions().find((one) => one.id === id) ?? null;

/** Stores the motions. Returns false and tells the user if the browser's small local storage is full. */
export function persist(list: readonly CustomMotion[]): boolean {
  const written = stored.keep(CUSTOM_STORE, list);
  if (!written) UI.toast("Không lưu được động tác: bộ nhớ của trình duyệt đã đầy hoặc bị chặn", "error");
  return written;
}

/**
 * Adds motions. They replace motions with the same id, and all motions of the pack `replacePackId`. Returns null if
 * the storage is full; nothing changes then.
 */
export function upsert(added: readonly CustomMotion[], replacePackId?: string): CustomMotion[] | null {
  // If several new motions have the same id, only the last one can be used.
  const fresh = new Map(added.map((motion) => [motion.id, motion]));
  const stays = ({ id, packId }: CustomMotion) =>
    !fresh.has(id) && !(replacePackId && packId === replacePackId);
  const list = [...loadCustomMotions().filter(stays), ...fresh.values()];
  return persist(list) ? list : null;
}
