import type { CaptureRegion, ScreenRect } from "../../../../main/bridge-types";
import type { Rect } from "../screen-api";

export interface Size {
  width: number;
  height: number;
}

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

/**
 * Limits a dragged selection to the overlay window, in device-independent pixels (DIP). Also makes its size positive,
 * since dragging up or to the left gives a negative size.
 */
export function normalizeDipRect(
  { x = 0, y = 0, w = 0, h = 0 }: Partial<Rect>,
  width: number,
  height: number,
) {
  const left = clamp(Math.min(x, x + w), 0, width);
  const top = clamp(Math.min(y, y + h), 0, height);
  const right = clamp(Math.max(x, x + w), 0, width);
  const bottom = clamp(Math.max(y, y + h), 0, height);
  return { x: left, y: top, w: right - left, h: bottom - top };
}

/**
 * Converts a dragged selection from device-independent pixels into fractions of the display. Returns null if the
 * selection is smaller than one pixel.
 */
export function regionFromDip(selection: Partial<Rect>, { width, height }: Size): CaptureRegion | null {
  if (!width || !height) return null;
  const { x, y, w, h } = normalizeDipRect(selection, width, height);
  return w < 1 || h < 1 ? null : { x: x / width, y: y / height, w: w / width, h: h / height };
}

/** Converts a position in device-independent pixels from coordinates of the whole desktop to those of one display. */
export const toLocalDip = <T extends Partial<Rect>>(
  selection: T,
  { x = 0, y = 0 }: Partial<ScreenRect>,
): T => ({
  ...selection,
  x: (selection.x ?? 0) - x,
  y: (selection.y ?? 0) - y,
});

/**
 * Converts a selection on a display from device-independent pixels (DIP) into fractions of the display, and into
 * pixels of a video that shows this display.
 *
 * `global`: the selection is in coordinates of the whole desktop. `even`: position and size in the video are rounded
 * to even numbers.
 */
export function dipToVideoRect(
  selection: Partial<Rect>,
  display: ScreenRect | { bounds: ScreenRect },
  video: Partial<Size> | null,
  { global = false, even = false } = {},
): { region: CaptureRegion; rect: Rect | null } | null {
  const bounds = "bounds" in display ? display.bounds : display;
  const region = regionFromDip(global ? toLocalDip(selection, bounds) : selection, bounds);
  if (!region) return null;
  const { width, height } = video ?? {};
  return { region, rect: width && height ? cropRect(width, height, region, even) : null };
}

/**
 * Converts the start and length of a captured region from fractions into whole pixels. With `even`, both are even
 * numbers, which encoders need.
 */
function cropSide(frameLength: number, start: number, length: number, even: boolean): [number, number] {
  const minLength = even ? 2 : 1;
  const evenIfNeeded = (size: number) => (even ? size - (size % 2) : size);
  // A frame that is one pixel wide or high can't get an even size. Encoders refuse such a frame anyway.
  if (frameLength <= minLength) return [0, Math.max(1, frameLength)];
  const from = evenIfNeeded(clamp(Math.round(start * frameLength), 0, frameLength - minLength));
  const to = clamp(Math.round((start + length) * frameLength), from + minLength, frameLength);
  return [from, evenIfNeeded(to - from)];
}

/**
 * Returns the rectangle of a frame, in pixels, that a captured region covers. Without a region, this is the whole
 * frame.
 */
export function cropRect(width: number, height: number, region: CaptureRegion | null, even = false): Rect {
  const { x, y, w, h } = region ?? { x: 0, y: 0, w: 1, h: 1 };
  const [left, across] = cropSide(Math.floor(width), x, w, even);
  const [top, down] = cropSide(Math.floor(height), y, h, even);
  return { x: left, y: top, w: across, h: down };
}

export function sizeLabel(width: number, height: number, scale = 1): string {
  const pixels = (size: number) => Math.max(1, Math.round(Math.abs(size) * scale));
  return `${pixels(width)} × ${pixels(height)}`;
}

/** Returns the display with the given id, or null if there is none. */
export function matchDisplay<T extends { id?: unknown; display_id?: unknown }>(
  displays: readonly T[],
  id: unknown,
): T | null {
  const wanted = String(id ?? "");
  if (!wanted) return null;
  return displays.find((one) => [one.id, one.display_id].some((own) => String(own ?? "") === wanted)) ?? null;
}

/** Size of the recording bar's window and its distances from the display's edges, in pixels. */
const BAR = { width: 420, height: 56, below: 24, above: 24 };

/**
 * Returns the position of the recording bar: at the bottom of the display, or at the top if the captured region
 * reaches to the bottom.
 */
export function placeRecBarBounds(
  { bounds: { x, y, width, height } }: { bounds: ScreenRect },
  region: CaptureRegion | null,
  bar = BAR,
): ScreenRect {
  const size = { width: bar.width, height: bar.height };
  const left = Math.round(x + (width - bar.width) / 2);
  const strip = y + height - bar.height - bar.below;
  const free = !region?.w || !region.h || y + (region.y + region.h) * height < strip;
  return { x: left, y: Math.round(free ? strip : y + bar.above), ...size };
}

/** Returns the largest rectangle inside a box that has the proportions of a picture. */
export function fitBox(box: DOMRect, { width, height }: Size): Rect {
  const aspect = width / Math.max(1, height);
  if (box.width / Math.max(1, box.height) > aspect) {
    const w = box.height * aspect;
    return { x: box.x + (box.width - w) / 2, y: box.y, w, h: box.height };
  }
  const h = box.width / aspect;
  return { x: box.x, y: box.y + (box.height - h) / 2, w: box.width, h };
}
