/*
 * Brings a video element to a file time through `showPicture`, after having it load and pausing
 * it; other elements and videos without a source give false.
 */
import { SEEK_TIMEOUT_MS, showPicture } from "../exact-picture";
import { loadNow } from "../loading";
import type { FrameStepApi } from "./api";

export const seek = {
  async seekEl(element, fileTime, limit = SEEK_TIMEOUT_MS) {
    if (!(element instanceof HTMLVideoElement)) return false;
    loadNow(element);
    if (!element.src && !element.currentSrc) return false;
    if (!element.paused) element.pause();
    return showPicture(element, fileTime, limit);
  },
} satisfies Partial<FrameStepApi>;
