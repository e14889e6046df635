import { Viewer } from "../../../../panels/viewer/api";
import "./panel.css";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import type { SkeletonApi } from "../../skeleton-api";
import { Skeleton } from "../../skeleton-api";
import { buildPanel } from "./build";

/** Bursts of changes make one rebuild. */
const SETTLE_MS = 30;

let panel: HTMLElement | undefined;

function ensureHud(): HTMLElement | null {
  const { stage } = Viewer ?? {};
  if (!stage) return null;
  if (!panel) {
    panel = util.h("div", { class: "skel-hud" });
    // What happens on the panel is not meant for the picture under it.
    for (const type of ["pointerdown", "pointermove", "pointerup", "wheel", "contextmenu"]) {
      panel.addEventListener(type, (event) => {
        event.stopPropagation();
        if (type === "contextmenu") event.preventDefault();
      });
    }
  }
  if (panel.parentElement !== stage) stage.append(panel);
  return panel;
}

/** The bones that were marked last: only others are brought into sight, so that the list can be scrolled freely. */
let marked = "";

function reveal(list: HTMLElement): void {
  const bones = Skeleton.sel.bones.join();
  const row = bones === marked ? null : list.querySelector<HTMLElement>(".selected");
  marked = bones;
  if (!row) return;
  const top = row.offsetTop - list.offsetTop;
  const least = top + row.offsetHeight - list.clientHeight;
  list.scrollTop = Math.max(least, Math.min(top, list.scrollTop));
}

function show(el: HTMLElement, s: Layer): void {
  const places = [el.scrollTop, el.querySelector(".skel-bones")?.scrollTop ?? 0] as const;
  el.replaceChildren(...buildPanel(s));
  const list = el.querySelector<HTMLElement>(".skel-bones");
  if (list) {
    list.scrollTop = places[1];
    reveal(list);
  }
  el.scrollTop = places[0];
}

export const hud = {
  refreshHud() {
    const el = ensureHud();
    const s = el && Skeleton.activeSkel();
    if (!el) return;
    el.hidden = !s?.visible;
    if (s?.visible) show(el, s);
  },
} satisfies Partial<SkeletonApi>;

let pending = false;

export function refreshSoon(): void {
  if (pending) return;
  pending = true;
  setTimeout(() => {
    pending = false;
    Skeleton.refreshHud();
  }, SETTLE_MS);
}
