import "./panel.css";
import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import type { SkeletonApi } from "../../skeleton-api";
import { Skeleton } from "../../skeleton-api";
import { buildPanel } from "./build";

/** Bursts of changes make one rebuild. */
const SETTLE_MS = 30;

let panel: HTMLElement | undefined;

function ensureHud(): HTMLElement | null {
  const { stage } = App.Viewer ?? {};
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

const scrolled = (el: HTMLElement): number[] =>
  [el, el.querySelector(".skel-bones")].map((part) => part?.scrollTop ?? 0);

function show(el: HTMLElement, s: Layer): void {
  const [own, list] = scrolled(el);
  el.replaceChildren(...buildPanel(s));
  el.scrollTop = own ?? 0;
  const bones = el.querySelector(".skel-bones");
  if (bones) bones.scrollTop = list ?? 0;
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
