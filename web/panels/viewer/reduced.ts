import { util } from "../../core/util";
import { hasCard } from "../../engine/gpu";
import { Engine } from "../../engine/playback/api";
import { Viewer } from "./api";

/** Below this part of its size browsers shrink a canvas without averaging: thin lines vanish, letters break up. */
const LEAST = 0.5;
/** Milliseconds of rest before a picture is reduced that was too much in a hurry. */
const REST = 200;

const canvas = util.h("canvas", { class: "viewer-reduced", hidden: true });
const ctx = canvas.getContext("2d", { alpha: false })!;

/** Stands over the picture and shows it instead, where that is much larger than what is seen of it. */
export const reducedPicture = canvas;

/** The copy holds the last frame. */
let isFresh = false;

/** Reducing takes a part of each frame's time. Exports need it, and without a graphics card playing and painting too. */
const isHurried = () => Engine.exporting || ((Engine.playing || Viewer.toolActive()) && !hasCard());

const later = util.debounce(() => fitReduced(), REST);

function show(isReduced: boolean): void {
  if (isReduced !== canvas.hidden) return;
  canvas.hidden = !isReduced;
  // What lies below costs nothing as long as it is not shown, however large it is.
  Engine.canvas.style.visibility = isReduced ? "hidden" : "";
}

/** To the pixels of the screen, each for one of its own. */
function size(width: number, height: number, scale: number): void {
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  Object.assign(canvas.style, { width: `${w / scale}px`, height: `${h / scale}px` });
  if (canvas.width === w && canvas.height === h) return;
  Object.assign(canvas, { width: w, height: h });
  ctx.imageSmoothingQuality = "medium";
  isFresh = false;
}

/** Brings it in line with the view. */
export function fitReduced(): void {
  const { width, height } = Viewer.dispComp();
  const scale = Viewer.zoom * devicePixelRatio;
  const isSmall = (width * scale) / Engine.canvas.width < LEAST;
  const waits = isSmall && isHurried();
  if (waits) later();
  if (isSmall && !waits) {
    size(width, height, scale);
    if (!isFresh) ctx.drawImage(Engine.canvas, 0, 0, canvas.width, canvas.height);
    isFresh = true;
  }
  show(isSmall && !waits);
}

/** A new frame has been drawn. */
export function refreshReduced(): void {
  isFresh = false;
  fitReduced();
}
