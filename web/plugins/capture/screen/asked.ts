import { currentDestination, type Destination } from "../../../model/moment";
import { isExporting } from "../../../shell/export/running";

/**
 * Returns the open composition and the playhead's time, where a new clip will be inserted. Returns undefined while an
 * export moves the playhead.
 */
export const destinationUnlessExporting = (): Destination | undefined =>
  isExporting() ? undefined : currentDestination();

/** Returns an addition to the message about a new layer: during an export, the layer is added only after the export. */
export const addedLaterNote = (): string => (isExporting() ? " khi xuất xong" : "");
