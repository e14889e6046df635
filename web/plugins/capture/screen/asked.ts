import { currentDestination, type Destination } from "../../../model/moment";
import { isExporting } from "../../../shell/export/running";

/**
 * Returns the open composition and the playhead's time, where a new clip will be inserted. Returns undefined while an
 * export moves the playhead.
 */
export const destinationUnlessExporting = (): Destination | undefined =>
  isExporting() ? undefined : currentDestination();

/** Returns what to add to a message about a new layer. While an export runs, the layer is only added at its end. */
export const addedLaterNote = (): string => (isExporting() ? " khi xuất xong" : "");
