/*
 * Joins the quick gesture modules into the shared `QuickDraw` object and registers it as a brush
 * assistant. A press or long press that starts a gesture returns `owner`, which passes the
 * following pointer events on to `QuickDraw`.
 */
import type { PressOwner } from "../../../core/defs";
import { brushAssistants } from "../../../tools/brush/api";
import { QuickDraw, type QuickDrawApi } from "../quick-draw-api";
import { gestures } from "./gestures";
import { switches } from "./layer-switches";
import { overlay } from "./overlay";
import { settings } from "./settings";
import { touchBar } from "./touch-bar";
import "./quick-draw.css";

const members: QuickDrawApi = { ...settings, ...gestures, ...overlay, ...touchBar, ...switches };
// Fills the existing object, since other modules already hold a reference to it.
Object.assign(QuickDraw, members);

const owner: PressOwner = {
  move: (event) => QuickDraw.move(event),
  up: (event) => QuickDraw.up(event),
  end: () => QuickDraw.cancel(),
};

brushAssistants.add({
  id: "quick-draw",
  order: 10,
  press: (event, kind) => (QuickDraw.down(event, kind) ? owner : null),
  draw: (ctx, viewer, kind) => QuickDraw.drawOverlay(ctx, viewer, kind),
  hold(press, kind) {
    if (!QuickDraw.holdEnabled(press, kind)) return null;
    return {
      ms: QuickDraw.holdMs(),
      maxMove: QuickDraw.holdSlop(press),
      take() {
        QuickDraw.startHoldPick(press, kind);
        return owner;
      },
    };
  },
});
