import { Viewer } from "../../../../panels/viewer/api";
import "./panel.css";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import type { SkeletonApi } from "../../skeleton-api";
import { Skeleton } from "../../skeleton-api";
import { buildPanel } from "./build";

/**
 * Milliseconds between a change and the rebuild of the skeleton panel. Further changes in this time are included in
 * the same rebuild.
 */
const REFRESH_DELAY_MS = 30;

let panel: HTMLElement | undefined;

function ensureHud(): HTMLElement | null {
  const { stage } = Viewer ?? {};
  if (!stage) return null;
  if (!panel) {
    panel = util.h("div", { class: "skel-hud" });
    // Events on the panel must not reach the picture below.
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

/**
 * Bones that were selected at the last scroll. The list only scrolls to the selection after it has changed, so that
 * the user can scroll freely.
 */
let lastShownBones = "";

function reveal(list: HTMLElement): void {
  const bones = Skeleton.sel.bones.join();
  const row = bones === lastShownBones ? null : list.querySelector<HTMLElement>(".selected");
  lastShownBones = bones;
  if (!row) return;
  const top = row.offsetTop - list.offsetTop;
  const least = top + row.offsetHeight - list.clientHeight;
  list.scrollTop = Math.max(least, Math.min(top, list.scrollTop));
}

function show(el: HTMLElement, skeleton: Layer): void {
  const places = [el.scrollTop, el.querySelector(".skel-bones")?.scrollTop ?? 0] as const;
  el.replaceChildren(...buildPanel(skeleton));
  const list = el.querySelector<HTMLElement>(".skel-bones");
  if (list) {
    list.scrollTop = places[1];
    reveal(list);
  }
  el.scrollTop = places[0];
}

let shownId: string | undefined;

/** Returns the id of the skeleton to which the panel belongs, even while the skeleton and the panel are hidden. */
export const shownSkeleton = (): string | undefined => shownId;

export const hud = {
  refreshHud() {
    const el = ensureHud();
    if (!el) return;
    const skeleton = Skeleton.activeSkel();
    shownId = skeleton?.id;
    el.hidden = !skeleton?.visible;
    if (skeleton?.visible) show(el, skeleton);
  },
} satisfies Partial<SkeletonApi>;

let pending = false;

export function refreshSoon(): void {
  if (pending) return;
  pending = true;
  setTimeout(() => {
    pending = false;
    Skeleton.refreshHud();
  }, REFRESH_DELAY_MS);
}
