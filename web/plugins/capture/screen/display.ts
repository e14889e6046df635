import type { CaptureRegion, DisplayInfo } from "../../../../main/bridge-types";
import { Recorder } from "../screen-api";
import { placeRecBarBounds } from "./geometry";

const displays = async (): Promise<DisplayInfo[]> =>
  (await globalThis.svlNative?.listDisplays?.().catch(() => null)) ?? [];

/**
 * The display that a stream shows; null for a window. The browser does not say which one the user has chosen: it is
 * known by its size.
 */
export async function displayOf(video: HTMLVideoElement): Promise<DisplayInfo | null> {
  if (Recorder._lastPick?.kind !== "screen") return null;
  const { videoWidth, videoHeight } = video;
  const fits = ({ bounds: { width, height }, scaleFactor }: DisplayInfo) =>
    Math.abs(width * scaleFactor - videoWidth) <= 2 && Math.abs(height * scaleFactor - videoHeight) <= 2;
  return (await displays()).find(fits) ?? null;
}

/** With the title that the browser gives its small windows, and above its notice about the shared screen. */
const WINDOW = { width: 428, height: 102, below: 84, above: 24 };

/** Where the bar's own window belongs: on the captured display, outside of the region. */
export async function barPlace(video: HTMLVideoElement, region: CaptureRegion | null) {
  const display = (await displayOf(video)) ?? (await displays()).find(({ primary }) => primary);
  return display ? placeRecBarBounds(display, region, WINDOW) : { x: 0, y: 0, ...WINDOW };
}
