import { type Here, here } from "../../../model/moment";
import { isExporting } from "../../../shell/export/running";

/** Returns where a clip belongs that the user requests now. Returns undefined while an export moves the playhead. */
export const currentDestination = (): Here | undefined => (isExporting() ? undefined : here());

/** Returns what to add to a message about a new layer. While an export runs, the layer is only added at its end. */
export const addedLaterNote = (): string => (isExporting() ? " khi xuất xong" : "");
