import type { CaptureRegion, ScreenRect } from "../../../../main/bridge-types";
import type { Rect } from "../screen-api";

export interface Size {
  width: number;
  height: number;
}

export const clamp = (value: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, value));

/** The selection with positive sizes, which a drag up or to the left has not, cut at the edges of the overlay. */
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

/** Null for a selection too small to be meant. */
export function regionFromDip(selection: Partial<Rect>, { width, height }: Size): CaptureRegion | null {
  if (!width || !height) return null;
  const { x, y, w, h } = normalizeDipRect(selection, width, height);
  return w < 1 || h < 1 ? null : { x: x / width, y: y / height, w: w / width, h: h / height };
}

/** From the plane on which all displays lie into the one display. */
export const toLocalDip = <T extends Partial<Rect>>(
  selection: T,
  { x = 0, y = 0 }: Partial<ScreenRect>,
): T => ({
  ...selection,
  x: (selection.x ?? 0) - x,
  y: (selection.y ?? 0) - y,
});

/** The selection on a display as a region, and as the pixels of a video that shows the display. */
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

/** Start and length of a whole number of pixels, which are an even number where encoders need that. */
function cropSide(frame: number, start: number, length: number, even: boolean): [number, number] {
  const least = even ? 2 : 1;
  const whole = (size: number) => (even ? size - (size % 2) : size);
  // A frame of a single pixel has no even part; its encoder refuses it anyway.
  if (frame <= least) return [0, Math.max(1, frame)];
  const from = whole(clamp(Math.round(start * frame), 0, frame - least));
  const to = clamp(Math.round((start + length) * frame), from + least, frame);
  return [from, whole(to - from)];
}

/** The pixels of a frame that a region covers, always inside the frame; without a region all of it. */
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

/** Null when no display has that id. */
export function matchDisplay<T extends { id?: unknown; display_id?: unknown }>(
  displays: readonly T[],
  id: unknown,
): T | null {
  const wanted = String(id ?? "");
  if (!wanted) return null;
  return displays.find((one) => [one.id, one.display_id].some((own) => String(own ?? "") === wanted)) ?? null;
}

/** The bar's window and its distance from the display's edges. */
const BAR = { width: 420, height: 56, below: 24, above: 24 };

/** Where the bar stands: at the bottom of the display, or at its top when the region reaches down to there. */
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

/** The rectangle that a picture fills when it is fitted into a box with its proportions kept. */
export function fitBox(box: DOMRect, { width, height }: Size): Rect {
  const aspect = width / Math.max(1, height);
  if (box.width / Math.max(1, box.height) > aspect) {
    const w = box.height * aspect;
    return { x: box.x + (box.width - w) / 2, y: box.y, w, h: box.height };
  }
  const h = box.width / aspect;
  return { x: box.x, y: box.y + (box.height - h) / 2, w: box.width, h };
}
