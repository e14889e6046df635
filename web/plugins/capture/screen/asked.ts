import { type Here, here } from "../../../model/moment";
import { isExporting } from "../../../shell/export/running";

/** Returns where the user asks for a clip now, or undefined while an export moves the playhead. */
export const whereAsked = (): Here | undefined => (isExporting() ? undefined : here());

/** Returns what a message about a new layer must add while an export runs, since the layer waits for its end. */
export const whenAdded = (): string => (isExporting() ? " khi xuất xong" : "");
