import { App } from "../../core/app";
import { util } from "../../core/util";
import { Keyboard } from "../../shell/keyboard/api";
import { wheelZoom } from "../../ui/wheel";
import { pressSteps } from "./api";
import { headW, seenWidth } from "./scale";
import type { Timeline } from "./timeline";

/** The smallest zoom in pixels per second, unless a long film needs a smaller one to be seen as a whole. */
const MIN_PPS = 4;
const MAX_PPS = 1200;
const WHEEL_FACTOR = 1.15;
/**
 * The zoom slider keeps the time at this x position in place, measured in pixels from the left end of the visible
 * tracks.
 */
const SLIDER_ANCHOR = 60;
const FIT_MARGIN = 40;

/** Returns the zoom at which the whole open composition fits into the given width. */
function fittingPps(width: number): number {
  // In a narrow dock, the whole margin would leave no room for the clips.
  const margin = Math.min(FIT_MARGIN, width / 4);
  return (width - margin) / Math.max(0.5, App.project.comp.duration);
}

/** Returns the smallest zoom that the user can set. */
function minPps(tl: Timeline): number {
  const { width } = tl.seen;
  return width > 0 ? Math.min(MIN_PPS, tl.inComp(() => fittingPps(width)) ?? MIN_PPS) : MIN_PPS;
}

/** Shows the zoom on the slider, from 0 to 100. Each step of the slider changes the zoom by the same factor. */
export function showZoom(tl: Timeline): void {
  const min = minPps(tl);
  tl.slider.value = String(Math.round((Math.log(tl.pps / min) / Math.log(MAX_PPS / min)) * 100));
}

export function zoomBySlider(tl: Timeline): void {
  const min = minPps(tl);
  tl.api.setPps(min * (MAX_PPS / min) ** (Number(tl.slider.value) / 100));
}

export function setPps(tl: Timeline, value: number, anchorX?: number | null, min = minPps(tl)): void {
  const { scroll, ruler } = tl;
  const { left } = scroll.getBoundingClientRect();
  const anchor = anchorX ?? left + headW(tl) + SLIDER_ANCHOR;
  const t = (anchor - ruler.getBoundingClientRect().left) / tl.pps;
  // `min` may have grown since the zoom was set, because the film has become shorter. If the present zoom is below
  // `min`, it stays allowed. Otherwise a step to zoom out would zoom in.
  tl.pps = util.clamp(value, Math.min(min, tl.pps), MAX_PPS) || tl.pps;
  showZoom(tl);
  tl.goTo = { left: left + headW(tl) + t * tl.pps - anchor };
  tl.api.render();
}

/** Zooms so that the whole composition is visible. */
export function fitAll(tl: Timeline): void {
  tl.inComp(() => {
    const width = seenWidth(tl);
    if (width <= 0) return;
    const pps = fittingPps(width);
    setPps(tl, pps, null, pps);
    tl.scroll.scrollLeft = 0;
  });
}

export function zoomByWheel(tl: Timeline): void {
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && !event.altKey && !event.metaKey) return;
    event.preventDefault();
    const factor = wheelZoom(event, WHEEL_FACTOR);
    if (factor !== 1) tl.api.setPps(tl.pps * factor, event.clientX);
  };
  tl.scroll.addEventListener("wheel", onWheel, { passive: false });
}

/** Scrolls the view by dragging with the middle button, or while the key for panning is held. */
pressSteps.add({
  id: "pan",
  order: 20,
  press({ scroll }, event) {
    const wanted = event.button === 1 || (event.button === 0 && Keyboard.holding("view.panHold"));
    if (!wanted || !scroll.contains(event.target as Node)) return false;
    event.preventDefault();
    scroll.classList.add("panning");
    // Compute from the start of the drag. Adding up small steps would lose fractions of pixels.
    const { scrollLeft, scrollTop } = scroll;
    return {
      move: (to) =>
        scroll.scrollTo(scrollLeft + event.clientX - to.clientX, scrollTop + event.clientY - to.clientY),
      end(how) {
        scroll.classList.remove("panning");
        if (how === "cancel") scroll.scrollTo(scrollLeft, scrollTop);
      },
    };
  },
});
