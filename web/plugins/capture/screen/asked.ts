import { type Here, here } from "../../../model/moment";
import { isExporting } from "../../../shell/export/running";

/**
 * Returns the composition and the time at which a clip must be inserted if the user requests it now. Returns undefined
 * while an export moves the playhead.
 */
export const currentDestination = (): Here | undefined => (isExporting() ? undefined : here());

/** Returns what to add to a message about a new layer. While an export runs, the layer is only added at its end. */
export const addedLaterNote = (): string => (isExporting() ? " khi xuất xong" : "");
