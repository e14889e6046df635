/*
 * Marks timeline rows that belong to unfolded nested compositions, and adds the header button that
 * folds and unfolds them. `markChild` stores the chain of clips leading to the nested composition
 * in the element's data attributes, puts a level guide into the header and shifts the track.
 * `emptyChild` builds a placeholder row and marks it the same way. The button only toggles the
 * state in `Inplace`; the rows themselves are listed elsewhere during a render.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import { openableComp } from "../../../model/project/nesting";
import { headCells, type RowView } from "../api";
import type { RowValues } from "./shared";

const { h } = util;
const MAX_LEVEL = 4;

function guide(depth: number): HTMLElement {
  // One mark per level. For depth 6 the numbered classes end in 1, 2, 3, 4, 4, 4, because deeper
  // levels share the last one.
  const marks = Array.from({ length: depth }, (_, i) =>
    h("i", { class: `ipg ipg${Math.min(i + 1, MAX_LEVEL)}` }),
  );
  return h("span", { class: "tl-ipguide", title: `Lớp trong bố cục con (cấp ${depth})` }, marks);
}

/**
 * Marks a row's element with the nested composition to which the row belongs. Edits that start from this element then
 * change the nested composition.
 */
export function markChild(el: HTMLElement, { chain, host, shift }: RowValues): void {
  const depth = chain.length;
  if (!depth) return;
  el.classList.add("ipchild");
  Object.assign(el.dataset, {
    ipchain: chain.join(),
    iphost: host.id,
    ipd: String(Math.min(depth, MAX_LEVEL)),
  });
  // This is the full depth, unlike `data-ipd`, which stops at `MAX_LEVEL`.
  el.style.setProperty("--ipd", String(depth));
  const head = el.querySelector(".tl-head");
  // `LaneLine` calls this function on update and again after filling its element, so the guide is
  // added only if the header has none yet.
  if (head && !head.querySelector(".tl-ipguide")) head.prepend(guide(depth));
  const track = el.querySelector<HTMLElement>(".tl-track");
  // A shift of 0 clears the transform that an earlier call may have left on a reused element.
  if (track) track.style.transform = shift ? `translateX(${shift}px)` : "";
}

/** Creates the row that is shown for an unfolded composition without layers. */
export function emptyChild(shared: RowValues): HTMLElement {
  const name = h("span", { class: "tl-name" }, "(bố cục con trống)");
  const el = h(
    "div",
    { class: "tl-row ipempty", dataset: { ipctx: shared.chain.join() } },
    h("div", { class: "tl-head" }, name),
    h("div", { class: "tl-track" }),
  );
  // The track has no content to move, so the shift is dropped.
  markChild(el, { ...shared, shift: 0 });
  return el;
}

/** Returns the clip whose nested composition the row can unfold. */
const hostOf = ({ row, clip }: RowView): Layer | undefined => [clip, ...row.clips].find(Inplace.isHost);

const TIPS = {
  pictures: {
    open: "Thu các hình của lớp đổi hình",
    closed:
      "Xổ các hình của lớp đổi hình — chọn 1 hình để dời / co giãn / xoay / vẽ thêm nét ngay trên khung hình",
  },
  comp: {
    open: "Thu các lớp con của bố cục lồng",
    closed:
      "Xổ các lớp con của bố cục lồng ngay tại đây — chọn / chỉnh xương, keyframe lớp con trên khung hình bố cục này, không cần mở bố cục con",
  },
};

headCells.add({
  id: "inplace",
  order: 90,
  shows(view) {
    const host = hostOf(view);
    // Joins what `build` depends on: which clip is the host, its type and whether it is open.
    return host ? `${host.id}${host.type}${Inplace.isOpen(host)}` : "";
  },
  build(view) {
    const host = hostOf(view);
    if (!host) return null;
    const open = Inplace.isOpen(host);
    const tips = TIPS[openableComp(host) ? "comp" : "pictures"];
    const button = h(
      "button",
      {
        class: open ? "tl-ipx on" : "tl-ipx",
        type: "button",
        tabindex: -1,
        dataset: { ipx: host.id },
        title: open ? tips.open : tips.closed,
      },
      open ? "▾" : "▸",
    );
    button.addEventListener("click", () => {
      // Looks the layer up again at the time of the click, and does nothing if it no longer
      // exists.
      const now = App.getLayer(host.id);
      if (now) Inplace.toggle(now);
    });
    return button;
  },
});
