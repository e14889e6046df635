import { SEEK_LIMIT, showPicture } from "../exact-picture";
import { loadNow } from "../loading";
import type { FrameStepApi } from "./api";

export const seek = {
  async seekEl(element, fileTime, limit = SEEK_LIMIT) {
    if (!(element instanceof HTMLVideoElement)) return false;
    loadNow(element);
    if (!element.src && !element.currentSrc) return false;
    if (!element.paused) element.pause();
    return showPicture(element, fileTime, limit);
  },
} satisfies Partial<FrameStepApi>;
