import type { CaptureRegion } from "../../../../main/bridge-types";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { Recorder } from "../screen-api";

/** What the user shares: a whole screen, a window or a browser tab. */
type Surface = "monitor" | "window" | "browser";

const KEY = "svl.recordSurface";

export const surfaceOf = (stream: MediaStream): Surface | undefined =>
  stream.getVideoTracks()[0]?.getSettings().displaySurface as Surface | undefined;

/** Returns the kind of source that the user captured last time. The browser's dialog preselects this kind. */
export function lastSurface(): Surface {
  const kept = stored.read(KEY);
  return kept === "window" || kept === "browser" ? kept : "monitor";
}

export function noteSurface(stream: MediaStream): void {
  const surface = surfaceOf(stream);
  if (surface) stored.write(KEY, surface);
}

/**
 * Whether the captured picture can change its size during a recording, because it shows a window or a browser tab.
 * Such a picture is scaled, because video encoders need a constant size.
 */
export const changesSize = (stream: MediaStream): boolean =>
  ["window", "browser"].includes(surfaceOf(stream) ?? "monitor");

export const WHOLE: CaptureRegion = { x: 0, y: 0, w: 1, h: 1 };

/**
 * Size of a coloured square that the editor shows for a moment. If the square appears in the captured picture, the
 * user is capturing the editor's own window.
 */
const MARK_SIDE_PX = 72;
const MARK_COLOURS = ["#ff00ff", "#00ff00"];
const MAX_POLLS = 8;
const POLL_MS = 50;

/**
 * The editor shows a coloured mark in the middle of its page, to find out whether its own window is captured. Returns
 * the colours at the two points of the captured picture where the mark can be: first for a picture of only the page,
 * then for a picture of the whole browser window. Browsers don't tell which of the two they capture.
 */
function coloursInMiddle(video: HTMLVideoElement): number[][] {
  const { w, h } = Recorder.sourceSize(video);
  const ctx = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  const scale = h / Math.max(1, outerHeight);
  const frame = outerHeight - innerHeight;
  return [h / 2, (frame + innerHeight / 2) * scale].map((y) => {
    ctx.drawImage(video, w / 2, y, 1, 1, 0, 0, 1, 1);
    return [...ctx.getImageData(0, 0, 1, 1).data.subarray(0, 3)];
  });
}

const isNear = (pixel: readonly number[], colour: string) =>
  pixel.every((value, i) => Math.abs(value - Number.parseInt(colour.slice(1 + 2 * i, 3 + 2 * i), 16)) < 60);

/**
 * Whether the captured window is the editor's own. Browsers don't tell this. So the page briefly shows a coloured
 * mark, and this function looks for the mark in the captured picture.
 */
export async function showsEditor(video: HTMLVideoElement): Promise<boolean> {
  const mark = util.h("div", {
    class: "svl-rec-probe",
    style: { width: `${MARK_SIDE_PX}px`, height: `${MARK_SIDE_PX}px` },
  });
  document.body.append(mark);
  try {
    for (const colour of MARK_COLOURS) {
      mark.style.background = colour;
      let seen = false;
      for (let i = 0; i < MAX_POLLS && !seen; i++) {
        await new Promise((done) => setTimeout(done, POLL_MS));
        seen = coloursInMiddle(video).some((pixel) => isNear(pixel, colour));
      }
      if (!seen) return false;
    }
    return true;
  } catch {
    return false;
  } finally {
    mark.remove();
  }
}
