import { App } from "../../core/app";
import { util } from "../../core/util";
import { Keyboard } from "../../shell/keyboard/api";
import { pressSteps } from "./api";
import { headW, seenWidth } from "./scale";
import type { Timeline } from "./timeline";

const MIN = 4;
const MAX = 1200;
const WHEEL = 1.15;
/** Where the time stays in place that the slider zooms around, from the left end of the visible tracks. */
const ANCHOR = 60;
const FIT_MARGIN = 40;
/** Long films have to fit too, though nobody works on clips so small. */
const FIT_MIN = 0.001;

/** The slider runs from 0 to 100 over the whole range, each step by the same factor. */
export const toSlider = (pps: number): number =>
  Math.round((Math.log(pps / MIN) / Math.log(MAX / MIN)) * 100);
export const fromSlider = (value: number): number => MIN * (MAX / MIN) ** (value / 100);

export function setPps(tl: Timeline, value: number, anchorX?: number | null, least = MIN): void {
  const { scroll, ruler } = tl;
  const { left } = scroll.getBoundingClientRect();
  const anchor = anchorX ?? left + headW(tl) + ANCHOR;
  const t = (anchor - ruler.getBoundingClientRect().left) / tl.pps;
  tl.pps = util.clamp(value, least, MAX) || tl.pps;
  tl.slider.value = String(toSlider(tl.pps));
  tl.goTo = left + headW(tl) + t * tl.pps - anchor;
  tl.api.render();
}

/** The whole composition in the visible width. */
export function fitAll(tl: Timeline): void {
  tl.inComp(() => {
    const seconds = Math.max(0.5, App.project.comp.duration);
    setPps(tl, (seenWidth(tl) - FIT_MARGIN) / seconds, null, FIT_MIN);
    tl.scroll.scrollLeft = 0;
  });
}

export function zoomByWheel(tl: Timeline): void {
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && !event.altKey && !event.metaKey) return;
    event.preventDefault();
    const way = event.deltaY || event.deltaX;
    if (way) tl.api.setPps(tl.pps * (way < 0 ? WHEEL : 1 / WHEEL), event.clientX);
  };
  tl.scroll.addEventListener("wheel", onWheel, { passive: false });
}

/** Drags the view with the middle button, or with the hand's key held. */
pressSteps.add({
  id: "pan",
  order: 20,
  press({ scroll }, event) {
    const wanted = event.button === 1 || (event.button === 0 && Keyboard.holding("view.panHold"));
    if (!wanted || !scroll.contains(event.target as Node)) return false;
    event.preventDefault();
    scroll.classList.add("panning");
    // From the press on: steps of less than a pixel would each be rounded away.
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
