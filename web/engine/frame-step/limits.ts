import { App } from "../../core/app";
import { limited } from "../time-limit";
import { FrameStep, type FrameStepApi } from "./api";

const IMAGE_TIMEOUT_MS = 30_000;

/** Returns the message that `count` clips could not show their exact picture in time. */
export const lateNote = (count: number) =>
  `Có ${count} lần video tua quá lâu (tệp lỗi / quá nặng) — khung đó dùng hình gần nhất.`;

export const limits = {
  TIMEOUT: {
    decode: 45_000,
    probe: 8000,
    /**
     * Preparing a frame takes several steps, each with a limit of its own. This limit must be longer than all of them
     * together. If a film can't be decoded in time, for example, there must be time left to seek in it instead.
     */
    frame: 60_000,
    frameAt: 10_000,
    decodeOpen: 20_000,
    img: IMAGE_TIMEOUT_MS,
    /** The export fails if the video encoder delivers nothing for this many milliseconds. */
    encode: 20_000,
  },

  guard(work, limit = 0, what = "", signal = null) {
    return limited(work, limit, `${what || "thao tác"} quá ${Math.round(limit / 1000)} giây`, signal);
  },
} satisfies Partial<FrameStepApi>;

App.imgReady = async (picture, limit = FrameStep.TIMEOUT.img) => {
  // `complete` is also true for a picture without a source, and for one that failed to load.
  if (!picture || picture.complete) return;
  const settled = new Promise<unknown>((resolve) => {
    picture.addEventListener("load", resolve, { once: true });
    picture.addEventListener("error", resolve, { once: true });
  });
  await limited(settled, limit, "").catch(() => {});
};
