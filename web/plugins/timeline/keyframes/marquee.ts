import { App } from "../../../core/app";
import type { KeySelApi } from "../../../panels/timeline/api";
import { pressSteps } from "../../../panels/timeline/api";
import { timelineAt } from "../../../panels/timeline/focus";
import { dragBox } from "../../../panels/timeline/gestures/box";
import { placedKeys } from "../../../panels/timeline/keys/places";
import { announce, keysIn, onContent, pickIds, select, selectKeyLayers } from "./pick";

/**
 * Number of pixels that the pointer must move before a press starts a selection rectangle. Horizontal and vertical
 * movement are added.
 */
const MIN_DRAG_PX = 4;

export const marquee = {
  startMarquee(press) {
    const target = press.target as Element;
    const tl = timelineAt(target);
    if (!tl) return;
    const adds = press.shiftKey;
    const before = [...App.state.selectedKeys];
    const base = adds ? before : [];
    const anchor = target.closest<HTMLElement>(".tl-row.prop")?.dataset.layer;
    const keys = placedKeys(tl);
    tl.api.marquee = true;
    dragBox(tl, press, {
      scrolls: true,
      begins: (dx, dy) => Math.abs(dx) + Math.abs(dy) >= MIN_DRAG_PX,
      move: (box) => select(tl, pickIds(keysIn(keys, onContent(tl, box)), { adds, base, anchor })),
      end(how, moved) {
        if (how === "cancel") select(tl, before);
        else if (moved) selectKeyLayers(keys);
        else if (!adds) select(tl, []);
        tl.api.marquee = false;
        announce();
        tl.api.schedule();
      },
    });
  },

  boxKeys(scope, left, top, right, bottom, adds, base) {
    const tl = timelineAt(scope);
    const keys = tl ? placedKeys(tl) : [];
    const inside = tl ? keysIn(keys, onContent(tl, { left, top, right, bottom })) : [];
    if (!tl || !inside.length) return null;
    const ids = pickIds(inside, { adds, base: adds ? base : [] });
    select(tl, ids);
    return {
      ids,
      finish() {
        selectKeyLayers(keys);
        announce();
      },
    };
  },
} satisfies Partial<KeySelApi>;

/** A press on an empty part of a keyframe row starts a selection rectangle. */
pressSteps.add({
  id: "keyframes",
  order: 40,
  press(_, event) {
    if (event.button !== 0 || !(event.target as Element).matches(".tl-row.prop > .tl-track")) return false;
    event.preventDefault();
    App.KeySel?.startMarquee(event);
    return true;
  },
});
