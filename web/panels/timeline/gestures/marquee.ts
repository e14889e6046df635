import { App } from "../../../core/app";
import { Gestures, type TimelineView } from "../api";
import { followPointer } from "./follow";

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Pixels from the press before a rectangle opens. */
const BEGINS = 4;

const touches = (a: Box, b: Box): boolean =>
  a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;

/** The clips whose bars lie in a rectangle of client pixels, from the top. */
function clipsIn(tl: TimelineView, box: Box): string[] {
  const rows = tl.api.rowEls().filter((row) => touches(row.getBoundingClientRect(), box));
  const bars = rows.flatMap((row) => [...row.querySelectorAll<HTMLElement>(".tl-bar")]);
  const ids = bars
    .filter((bar) => touches(bar.getBoundingClientRect(), box))
    .map((bar) => bar.dataset["id"]!);
  return ids.filter((id) => App.getLayer(id));
}

/** The rectangle from the press to the pointer; its first corner stays on the content when the view scrolls. */
function boxFrom(tl: TimelineView, press: PointerEvent): (event: PointerEvent) => Box {
  const { scrollLeft, scrollTop } = tl.scroll;
  return ({ clientX, clientY }) => {
    const x = press.clientX - (tl.scroll.scrollLeft - scrollLeft);
    const y = press.clientY - (tl.scroll.scrollTop - scrollTop);
    return {
      left: Math.min(x, clientX),
      right: Math.max(x, clientX),
      top: Math.min(y, clientY),
      bottom: Math.max(y, clientY),
    };
  };
}

function show(tl: TimelineView, frame: HTMLElement, { left, top, right, bottom }: Box): void {
  const content = tl.inner.getBoundingClientRect();
  if (!frame.isConnected) tl.inner.append(frame);
  Object.assign(frame.style, {
    left: `${left - content.left}px`,
    top: `${top - content.top}px`,
    width: `${right - left}px`,
    height: `${bottom - top}px`,
  });
}

/** Selects clips, or the keyframes that the rectangle touches. */
function selectWithBox(tl: TimelineView, press: PointerEvent): void {
  const adds = press.shiftKey || press.ctrlKey || press.metaKey;
  const before = { layers: [...App.state.selection], keys: [...App.state.selectedKeys] };
  const base = adds ? before.layers : [];
  const boxAt = boxFrom(tl, press);
  const frame = App.util.h("div", { class: "tl-marquee" });
  let finishKeys: (() => void) | undefined;

  followPointer(tl.scroll, press, {
    begins: (dx, dy) => Math.hypot(dx, dy) >= BEGINS,
    move(event) {
      const box = boxAt(event);
      show(tl, frame, box);
      const { left, top, right, bottom } = box;
      const keys = App.KeySel?.boxKeys(tl.rows, left, top, right, bottom, adds, before.keys);
      finishKeys = keys?.finish;
      if (!keys) App.state.selectedKeys = [];
      App.setSelection(keys ? base : [...new Set([...base, ...clipsIn(tl, box)])]);
    },
    end(how, moved) {
      frame.remove();
      if (how === "cancel" && moved) {
        App.state.selectedKeys = before.keys;
        App.setSelection(before.layers);
      } else if (how === "release" && moved) finishKeys?.();
      else if (how === "release" && !adds) App.setSelection([]);
      tl.api.schedule();
    },
  });
}

Gestures.startMarquee = (tl, press) => {
  if (press.button === 0) selectWithBox(tl, press);
  else if (press.button !== 2) App.setSelection([]);
};
