import { App } from "../../core/app";
import { limited } from "../time-limit";
import { FrameStep, type FrameStepApi } from "./api";

const IMAGE_LIMIT = 8000;

/** Tells how many clips could not be brought to their picture in time. */
export const lateNote = (count: number) =>
  `Có ${count} lần video tua quá lâu (tệp lỗi / quá nặng) — khung đó dùng hình gần nhất.`;

export const limits = {
  TIMEOUT: {
    decode: 45_000,
    render: 120_000,
    probe: 8000,
    frame: 15_000,
    frameAt: 10_000,
    decodeOpen: 20_000,
    img: IMAGE_LIMIT,
    /** How long the encoder may be silent while it is waited for. */
    encode: 20_000,
  },

  guard(work, limit = 0, what = "", signal = null) {
    return limited(work, limit, `${what || "thao tác"} quá ${Math.round(limit / 1000)} giây`, signal);
  },
} satisfies Partial<FrameStepApi>;

App.imgReady = async (picture, limit = FrameStep.TIMEOUT.img) => {
  // Also complete: a picture without a source, and one that failed.
  if (!picture || picture.complete) return;
  const settled = new Promise<unknown>((resolve) => {
    picture.addEventListener("load", resolve, { once: true });
    picture.addEventListener("error", resolve, { once: true });
  });
  await limited(settled, limit, "").catch(() => {});
};
