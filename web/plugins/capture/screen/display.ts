import type { CaptureRegion, DisplayInfo } from "../../../../main/bridge-types";
import { type ActiveRecording, type FrameSource, Recorder } from "../screen-api";
import { placeRecBarBounds } from "./geometry";
import { surfaceOf } from "./surface";

const displays = async (): Promise<DisplayInfo[]> =>
  (await globalThis.svlNative?.listDisplays?.().catch(() => null)) ?? [];

/**
 * The display that a stream shows; null for a window. The browser does not say which one the user has chosen: it is
 * known by its size.
 */
export async function displayOf(video: FrameSource): Promise<DisplayInfo | null> {
  if (Recorder._lastPick?.kind !== "screen") return null;
  const { w, h } = Recorder.sourceSize(video);
  const fits = ({ bounds: { width, height }, scaleFactor }: DisplayInfo) =>
    Math.abs(width * scaleFactor - w) <= 2 && Math.abs(height * scaleFactor - h) <= 2;
  return (await displays()).find(fits) ?? null;
}

/** Wherever the bar stood on the captured screen, it would be recorded. */
export async function fillsScreen({ display, region, video }: ActiveRecording): Promise<boolean> {
  if (surfaceOf(display) !== "monitor" || region) return false;
  return !(await otherDisplay(video));
}

/** A display that certainly is not the captured one: they are told apart by their sizes. */
async function otherDisplay(video: FrameSource): Promise<DisplayInfo | undefined> {
  const captured = await displayOf(video);
  const sizeOf = ({ bounds, scaleFactor }: DisplayInfo) =>
    `${bounds.width * scaleFactor} ${bounds.height * scaleFactor}`;
  return captured ? (await displays()).find((one) => sizeOf(one) !== sizeOf(captured)) : undefined;
}

/** With the title that the browser gives its small windows, and above its notice about the shared screen. */
const WINDOW = { width: 428, height: 102, below: 84, above: 24 };

/** Where the bar's own window belongs: on the captured display, outside of the region. */
export async function barPlace(video: HTMLVideoElement, region: CaptureRegion | null) {
  const elsewhere = region ? undefined : await otherDisplay(video);
  const display = elsewhere ?? (await displayOf(video)) ?? (await displays()).find(({ primary }) => primary);
  return display ? placeRecBarBounds(display, region, WINDOW) : { x: 0, y: 0, ...WINDOW };
}
