/** The panel with the on-screen Shift, Ctrl and Alt keys. */
import { util } from "../../../../core/util";
import { type ModKey, Touch } from "../../touch-mode-api";
import { fitAgain } from "../floating";
import { tapMod } from "../mods";
import { touchButton } from "../tap-button";
import { grip, placeAgain } from "./place";

const { h } = util;

const KEYS: readonly [key: ModKey, sign: string, name: string][] = [
  ["shift", "⇧", "Shift"],
  ["ctrl", "⌃", "Ctrl"],
  ["alt", "⌥", "Alt"],
];
/**
 * Indexed by the key's state: 0 shows nothing, 1 shows "once" and 2 shows "locked".
 */
const STATES = ["", "1 lần", "khóa"];

let panel: HTMLElement | null = null;

function keyButton([key, sign, name]: (typeof KEYS)[number]): HTMLElement {
  const title = `${name} ảo — chạm: dùng 1 lần, chạm đúp: khóa`;
  // The state text must stay the last child, because `renderMods` finds it through
  // `lastElementChild`.
  const texts = [h("span", null, `${sign} ${name}`), h("span", { class: "svl-mod-state" })];
  const button = touchButton("btn svl-mod", title, () => tapMod(key), ...texts);
  button.dataset.mod = key;
  return button;
}

export function hideMods(hidden: boolean): void {
  Touch.st.modsHidden = hidden;
  Touch.save();
  // Reaches `renderMods` through the bar's refresh, which is where the panel is really hidden or
  // shown.
  Touch.renderBar();
  fitAgain();
}

/**
 * `renderMods` and `placeMods` do nothing until this has run. `buildBar` therefore calls it before
 * its first refresh, and applies the stored position in the next frame.
 */
export function buildMods(): void {
  const title = "Phím ảo: chạm 1 lần = dùng cho thao tác kế tiếp • chạm đúp = khóa • chạm lần nữa = tắt";
  const hideTitle = "Ẩn cụm phím ảo (hiện lại bằng nút ⇧⌃⌥ trên thanh cảm ứng)";
  panel = h("div", { class: "svl-mods", title });
  panel.append(
    grip(panel, "modsPos", "Kéo để dời cụm phím ảo", fitAgain),
    ...KEYS.map(keyButton),
    touchButton("btn svl-mod-hide", hideTitle, () => hideMods(true), "×"),
  );
  document.body.append(panel);
}

export function removeMods(): void {
  panel?.remove();
  panel = null;
}

export function placeMods(): void {
  if (panel) placeAgain(panel, "modsPos");
}

export function renderMods(): void {
  if (!panel) return;
  // Folding the bar hides the keys without changing `modsHidden`, so unfolding brings them back
  // unless the user had hidden them.
  panel.hidden = Touch.st.modsHidden || Touch.st.barCollapsed;
  for (const button of panel.querySelectorAll<HTMLElement>(".svl-mod")) {
    const state = Touch.mods[button.dataset.mod as ModKey];
    button.classList.toggle("once", state === 1);
    button.classList.toggle("on", state === 2);
    const text = button.lastElementChild!;
    // Writes only on a change, since the bar refreshes often, for example whenever the selection
    // changes.
    if (text.textContent !== STATES[state]) text.textContent = STATES[state]!;
  }
}
