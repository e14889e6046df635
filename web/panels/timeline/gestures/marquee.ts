import { App } from "../../../core/app";
import { pick, pickLayers } from "../../../shell/commands/targets";
import { Gestures, type TimelineView } from "../api";
import { selectKeys } from "../keys/select";
import { type Box, dragBox } from "./box";

/** Pixels that the pointer must move before a selection rectangle opens. */
const DRAG_THRESHOLD = 4;

const touches = (a: Box, b: Box): boolean =>
  a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;

/** Returns the ids of the clips whose bars touch a rectangle of client pixels, from top to bottom. */
function clipsIn(tl: TimelineView, box: Box): string[] {
  const rows = tl.api.rowEls().filter((row) => touches(row.getBoundingClientRect(), box));
  const bars = rows.flatMap((row) => [...row.querySelectorAll<HTMLElement>(".tl-bar")]);
  const ids = bars
    .filter((bar) => touches(bar.getBoundingClientRect(), box))
    .map((bar) => bar.dataset["id"]!);
  return ids.filter((id) => App.getLayer(id));
}

/**
 * Selects the clips that a selection rectangle touches. If the rectangle touches keyframes, selects the keyframes
 * instead.
 */
function selectWithBox(tl: TimelineView, press: PointerEvent): void {
  const adds = press.shiftKey || press.ctrlKey || press.metaKey;
  const before = { layers: [...App.state.selection], keys: [...App.state.selectedKeys] };
  const base = adds ? before.layers : [];
  let finishKeys: (() => void) | undefined;

  dragBox(tl, press, {
    begins: (dx, dy) => Math.hypot(dx, dy) >= DRAG_THRESHOLD,
    move(box) {
      const { left, top, right, bottom } = box;
      const keys = App.KeySel?.boxKeys(tl.rows, left, top, right, bottom, adds, before.keys);
      finishKeys = keys?.finish;
      if (keys) {
        selectKeys(keys.ids, base);
        return;
      }
      if (App.state.selectedKeys.length) tl.api.schedule();
      selectKeys([], [...new Set([...base, ...clipsIn(tl, box)])]);
    },
    end(how, moved) {
      if (how === "cancel" && moved) {
        selectKeys(before.keys, before.layers);
      } else if (how === "release" && moved) {
        if (finishKeys) finishKeys();
        else if (!adds) pick("layers");
      } else if (how === "release" && !adds) pickLayers([]);
      tl.api.schedule();
    },
  });
}

Gestures.startMarquee = (tl, press) => {
  if (press.button === 0) selectWithBox(tl, press);
  else if (press.button !== 2) pickLayers([]);
};
