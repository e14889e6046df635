import type { CaptureRegion, DisplayInfo } from "../../../../main/bridge-types";
import { type ActiveRecording, type FrameSource, Recorder } from "../screen-api";
import { placeRecBarBounds } from "./geometry";
import { surfaceOf } from "./surface";

const displays = async (): Promise<DisplayInfo[]> =>
  (await globalThis.svlNative?.listDisplays?.().catch(() => null)) ?? [];

/**
 * Returns the display that a video shows, or null if it shows a window. Browsers don't tell which display the user
 * chose, so it is recognised by its size.
 */
export async function displayOf(video: FrameSource): Promise<DisplayInfo | null> {
  if (Recorder._lastPick?.kind !== "screen") return null;
  const { w, h } = Recorder.sourceSize(video);
  const fits = ({ bounds: { width, height }, scaleFactor }: DisplayInfo) =>
    Math.abs(width * scaleFactor - w) <= 2 && Math.abs(height * scaleFactor - h) <= 2;
  return (await displays()).find(fits) ?? null;
}

/** Whether the recording bar would be recorded at any position, because the only display is captured completely. */
export async function fillsScreen({ display, region, video }: ActiveRecording): Promise<boolean> {
  if (surfaceOf(display) !== "monitor" || region) return false;
  return !(await otherDisplay(video));
}

/**
 * Returns a display that certainly isn't captured, or undefined if there is none. Displays are recognised by their
 * sizes.
 */
async function otherDisplay(video: FrameSource): Promise<DisplayInfo | undefined> {
  const captured = await displayOf(video);
  const sizeOf = ({ bounds, scaleFactor }: DisplayInfo) =>
    `${bounds.width * scaleFactor} ${bounds.height * scaleFactor}`;
  return captured ? (await displays()).find((one) => sizeOf(one) !== sizeOf(captured)) : undefined;
}

/**
 * Size in pixels of the recording bar's window including the browser's title bar, and its distances from the screen's
 * edges. `below` leaves space for the browser's notice about the shared screen.
 */
const BAR_WINDOW = { width: 428, height: 102, below: 84, above: 24 };

/**
 * Returns where the window with the recording's buttons should open, so that it isn't recorded. If a whole screen is
 * captured, this is another screen; if only a region is captured, the place is outside the region.
 */
export async function barPlace(video: HTMLVideoElement, region: CaptureRegion | null) {
  const elsewhere = region ? undefined : await otherDisplay(video);
  const display = elsewhere ?? (await displayOf(video)) ?? (await displays()).find(({ primary }) => primary);
  return display ? placeRecBarBounds(display, region, BAR_WINDOW) : { x: 0, y: 0, ...BAR_WINDOW };
}
