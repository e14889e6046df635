import type { CaptureRegion } from "../../../../main/bridge-types";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { Recorder } from "../screen-api";

/** What is shared: a whole screen, a window, a browser's tab. */
type Surface = "monitor" | "window" | "browser";

const KEY = "svl.recordSurface";

export const surfaceOf = (stream: MediaStream): Surface | undefined =>
  stream.getVideoTracks()[0]?.getSettings().displaySurface as Surface | undefined;

/** The browser's chooser opens on the kind that the user took before. */
export function usualSurface(): Surface {
  const kept = stored.read(KEY);
  return kept === "window" || kept === "browser" ? kept : "monitor";
}

export function noteSurface(stream: MediaStream): void {
  const surface = surfaceOf(stream);
  if (surface) stored.write(KEY, surface);
}

/** Windows get other sizes while they are recorded, which no encoder takes: their pictures are fitted in. */
export const changesSize = (stream: MediaStream): boolean =>
  ["window", "browser"].includes(surfaceOf(stream) ?? "monitor");

export const WHOLE: CaptureRegion = { x: 0, y: 0, w: 1, h: 1 };

const MARK = 72;
const COLOURS = ["#ff00ff", "#00ff00"];
const POLLS = 8;
const POLL = 50;

/** The colour in the middle of this page, if the picture shows its window, or the page alone. */
function middle(video: HTMLVideoElement): number[][] {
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
 * Whether the captured window is the editor's own. Browsers don't tell: it is the one that shows what appears here for
 * a moment.
 */
export async function showsEditor(video: HTMLVideoElement): Promise<boolean> {
  const mark = util.h("div", { class: "svl-rec-probe", style: { width: `${MARK}px`, height: `${MARK}px` } });
  document.body.append(mark);
  try {
    for (const colour of COLOURS) {
      mark.style.background = colour;
      let seen = false;
      for (let i = 0; i < POLLS && !seen; i++) {
        await new Promise((done) => setTimeout(done, POLL));
        seen = middle(video).some((pixel) => isNear(pixel, colour));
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
