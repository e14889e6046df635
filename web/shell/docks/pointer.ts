import { UI } from "../../ui/api";
import { setActive } from "./layout";
import { dragSplitter } from "./splitter";
import { pressTab } from "./tab-drag";

const MIDDLE_BUTTON = 1;

const tabId = (target: Element) => target.closest<HTMLElement>(".dock-tab")?.dataset["panel"];

/**
 * Enter brings the panel of a focused tab to the front. After a click on a tab the focus is dropped, so that keys are
 * shortcuts again.
 */
function followKeys(area: HTMLElement): void {
  area.addEventListener("focusin", ({ target }) => {
    if (target instanceof HTMLElement && target.matches(".dock-tab:not(:focus-visible)")) target.blur();
  });
  area.addEventListener("keydown", (event) => {
    const { target, key } = event;
    if (key !== "Enter" || !(target instanceof HTMLElement) || !target.matches(".dock-tab")) return;
    event.preventDefault();
    event.stopPropagation();
    setActive(target.dataset["panel"] ?? "", true);
  });
}

/**
 * Handles presses on tabs and splitters. The listeners are on the dock area, because the tabs and splitters are often
 * rebuilt.
 */
export function listenToPointer(area: HTMLElement): void {
  followKeys(area);
  area.addEventListener("pointerdown", (event) => {
    const target = event.target as Element;
    if (event.button !== 0 || target.closest(".tab-x")) return;
    const id = tabId(target);
    if (id !== undefined) pressTab(event, id);
    else if (target.matches(".splitter")) dragSplitter(event, target as HTMLElement);
  });
  area.addEventListener("click", (event) => {
    const target = event.target as Element;
    const id = target.closest(".tab-x") && tabId(target);
    if (id) UI.closePanel(id, true);
  });
  area.addEventListener("pointerover", ({ target }) => {
    // If a tab's title is cut off, a tooltip shows the whole title.
    const title = (target as Element).closest<HTMLElement>(".tab-title");
    if (title && title.scrollWidth > title.clientWidth) title.title = title.textContent;
    else title?.removeAttribute("title");
  });
  area.addEventListener("mousedown", (event) => {
    // Prevents the browser's automatic scrolling, which starts with the middle button.
    if (event.button === MIDDLE_BUTTON && tabId(event.target as Element)) event.preventDefault();
  });
  area.addEventListener("auxclick", (event) => {
    const id = event.button === MIDDLE_BUTTON && tabId(event.target as Element);
    if (id) UI.closePanel(id, true);
  });
}
