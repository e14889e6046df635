import { stored } from "../../../../core/stored";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import type { CustomMotion } from "../../own-motions-api";

export const CUSTOM_STORE = "svl_custom_motions_v1";

/** Read afresh each time: another window may have written since. */
export function loadCustomMotions(): CustomMotion[] {
  const list = stored.read(CUSTOM_STORE);
  return Array.isArray(list) ? list.filter((one) => util.isRecord(one) && typeof one["id"] === "string") : [];
}

export const findStoredMotion = (id: string): CustomMotion | null =>
  loadCustomMotions().find((one) => one.id === id) ?? null;

/** The page's small store is soon full of large packs: whoever writes says so instead of a success. */
export function persist(list: readonly CustomMotion[]): boolean {
  const written = stored.keep(CUSTOM_STORE, list);
  if (!written) UI.toast("Không lưu được động tác: bộ nhớ của trình duyệt đã đầy hoặc bị chặn", "error");
  return written;
}

/** Motions with the same id, and all of a replaced pack, give way. Null when there is no room: then the old list stays. */
export function upsert(added: readonly CustomMotion[], replacePackId?: string): CustomMotion[] | null {
  // Of several with one id only the last could ever be applied.
  const fresh = new Map(added.map((motion) => [motion.id, motion]));
  const stays = ({ id, packId }: CustomMotion) =>
    !fresh.has(id) && !(replacePackId && packId === replacePackId);
  const list = [...loadCustomMotions().filter(stays), ...fresh.values()];
  return persist(list) ? list : null;
}
