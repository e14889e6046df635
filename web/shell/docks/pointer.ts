import { UI } from "../../ui/api";
import { setActive } from "./layout";
import { dragSplitter } from "./splitter";
import { pressTab } from "./tab-drag";

const MIDDLE = 1;

const tabId = (target: Element) => target.closest<HTMLElement>(".dock-tab")?.dataset["panel"];

/** Enter brings the panel of a focused tab forward. After a press with the pointer the keys belong to the shortcuts. */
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

/** Presses on tabs and splitters. The frame is rebuilt often, so the dock area listens for all of it. */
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
    // A title that is cut off can be read in its tooltip.
    const title = (target as Element).closest<HTMLElement>(".tab-title");
    if (title && title.scrollWidth > title.clientWidth) title.title = title.textContent;
    else title?.removeAttribute("title");
  });
  area.addEventListener("mousedown", (event) => {
    // The browser would start its own scrolling with the middle button.
    if (event.button === MIDDLE && tabId(event.target as Element)) event.preventDefault();
  });
  area.addEventListener("auxclick", (event) => {
    const id = event.button === MIDDLE && tabId(event.target as Element);
    if (id) UI.closePanel(id, true);
  });
}
