import { util } from "../../core/util";
import { hasCard } from "../../engine/gpu";
import { Engine } from "../../engine/playback/api";
import { Viewer } from "./api";

/**
 * Below this scale, browsers shrink a canvas without averaging its pixels: thin lines vanish and letters become
 * ragged.
 */
const MIN_BROWSER_SCALE = 0.5;
/** Milliseconds to wait before trying again to shrink the picture, if there was no time for it. */
const RETRY_MS = 200;

const canvas = util.h("canvas", { class: "viewer-reduced", hidden: true });
const ctx = canvas.getContext("2d", { alpha: false })!;

/** A smaller copy of the picture, shown in its place when the view is zoomed out far. */
export const reducedPicture = canvas;

/**
 * When the user zooms out far, the viewer shows a smaller copy of the picture. `isFresh` tells whether this copy
 * shows the newest frame.
 */
let isFresh = false;

/**
 * Whether there is no time to shrink the picture: during an export, and without a graphics card also while playing or
 * drawing.
 */
const isBusy = () => Engine.exporting || ((Engine.playing || Viewer.toolActive()) && !hasCard());

const retryLater = util.debounce(() => fitReduced(), RETRY_MS);

function showCopy(isReduced: boolean): void {
  if (isReduced !== canvas.hidden) return;
  canvas.hidden = !isReduced;
  // Hide the full-size picture while the reduced copy is shown. Even a large canvas costs the browser no time while
  // it is hidden.
  Engine.canvas.style.visibility = isReduced ? "hidden" : "";
}

/**
 * When the user zooms out far, the viewer shows a smaller copy of its picture. Resizes this copy so that each of its
 * pixels covers one pixel of the screen.
 */
function resizeCopy(width: number, height: number, scale: number): void {
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  Object.assign(canvas.style, { width: `${w / scale}px`, height: `${h / scale}px` });
  if (canvas.width === w && canvas.height === h) return;
  Object.assign(canvas, { width: w, height: h });
  ctx.imageSmoothingQuality = "medium";
  isFresh = false;
}

/**
 * If the user has zoomed out far, shows a smaller copy of the picture in place of the picture. Making this copy takes
 * time, so it is postponed while something more urgent is running, such as an export.
 */
export function fitReduced(): void {
  const { width, height } = Viewer.dispComp();
  const scale = Viewer.zoom * devicePixelRatio;
  const isSmall = (width * scale) / Engine.canvas.width < MIN_BROWSER_SCALE;
  const isPostponed = isSmall && isBusy();
  if (isPostponed) retryLater();
  if (isSmall && !isPostponed) {
    resizeCopy(width, height, scale);
    if (!isFresh) ctx.drawImage(Engine.canvas, 0, 0, canvas.width, canvas.height);
    isFresh = true;
  }
  showCopy(isSmall && !isPostponed);
}

/**
 * Updates the smaller copy of the picture, which the viewer shows when the user zooms out far. Call this after each
 * new frame.
 */
export function refreshReduced(): void {
  isFresh = false;
  fitReduced();
}
