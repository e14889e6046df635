import { App } from "../../core/app";
import { util } from "../../core/util";
import { Keyboard } from "../../shell/keyboard/api";
import { pressSteps } from "./api";
import { headW, seenWidth } from "./scale";
import type { Timeline } from "./timeline";

const MIN_PPS = 4;
const MAX_PPS = 1200;
const WHEEL_FACTOR = 1.15;
/**
 * The zoom slider keeps the time at this x position in place, measured in pixels from the left end of the visible
 * tracks.
 */
const SLIDER_ANCHOR = 60;
const FIT_MARGIN = 40;
/**
 * Smallest zoom for showing a whole film, in pixels per second. The smallest zoom that the user can set (`MIN_PPS`)
 * would be too large for long films.
 */
const MIN_FIT_PPS = 0.001;

/** Converts the zoom to a slider position from 0 to 100. Each step changes the zoom by the same factor. */
export const toSlider = (pps: number): number =>
  Math.round((Math.log(pps / MIN_PPS) / Math.log(MAX_PPS / MIN_PPS)) * 100);
export const fromSlider = (value: number): number => MIN_PPS * (MAX_PPS / MIN_PPS) ** (value / 100);

export function setPps(tl: Timeline, value: number, anchorX?: number | null, minPps = MIN_PPS): void {
  const { scroll, ruler } = tl;
  const { left } = scroll.getBoundingClientRect();
  const anchor = anchorX ?? left + headW(tl) + SLIDER_ANCHOR;
  const t = (anchor - ruler.getBoundingClientRect().left) / tl.pps;
  tl.pps = util.clamp(value, minPps, MAX_PPS) || tl.pps;
  tl.slider.value = String(toSlider(tl.pps));
  tl.goTo = { left: left + headW(tl) + t * tl.pps - anchor };
  tl.api.render();
}

/** Zooms so that the whole composition is visible. */
export function fitAll(tl: Timeline): void {
  tl.inComp(() => {
    const width = seenWidth(tl);
    if (width <= 0) return;
    const seconds = Math.max(0.5, App.project.comp.duration);
    // In a narrow dock, the whole margin would leave no room for the clips.
    const margin = Math.min(FIT_MARGIN, width / 4);
    setPps(tl, (width - margin) / seconds, null, MIN_FIT_PPS);
    tl.scroll.scrollLeft = 0;
  });
}

export function zoomByWheel(tl: Timeline): void {
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && !event.altKey && !event.metaKey) return;
    event.preventDefault();
    const wheelDelta = event.deltaY || event.deltaX;
    if (wheelDelta) tl.api.setPps(tl.pps * (wheelDelta < 0 ? WHEEL_FACTOR : 1 / WHEEL_FACTOR), event.clientX);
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
