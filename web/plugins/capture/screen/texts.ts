/*
 * Holds the Vietnamese hints for selecting a region, sharing one ending on confirming and
 * cancelling.
 */
import type { CaptureMode } from "../../../../main/bridge-types";

const CONFIRM = "Thả chuột hoặc Enter để xác nhận, Esc để hủy.";

export const REGION_HINT = `Kéo chuột để chọn vùng. ${CONFIRM}`;

export const OVERLAY_HINTS: Record<CaptureMode, string> = {
  record: REGION_HINT,
  shot: `Kéo chuột để chọn vùng chụp. ${CONFIRM}`,
};
