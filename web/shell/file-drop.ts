import { App } from "../core/app";
import { carriesFiles, droppedFiles } from "../ui/drop";
import { firstInput } from "../ui/first-input";

/**
 * Whether the pointer is over a dialog, or over the layer that covers the whole page while a dialog is open or the
 * project is being saved. Files can't be dropped there.
 */
const isCovered = ({ target }: Event) => target instanceof Element && !!target.closest(".dlg-overlay");

/**
 * Imports files that are dropped anywhere in the window. Panels that handle dropped files themselves stop the event.
 */
export function followFileDrops(root: HTMLElement): void {
  const showDropHint = (on: boolean) => root.classList.toggle("dropping", on);
  // While the user drags something, the browser asks the page again and again whether it can be dropped. After a quick
  // drag, the last answer may come from an element that the pointer has only crossed. If this element refused, the
  // browser would cancel the drop. So accept drops everywhere, also of media that are dragged inside the page. Dragged
  // text is left to the browser.
  const acceptDrop = (event: DragEvent) => {
    if (carriesFiles(event) || !event.dataTransfer?.types.includes("text/plain")) event.preventDefault();
  };
  window.addEventListener("dragenter", acceptDrop, { capture: true });
  window.addEventListener("dragover", acceptDrop, { capture: true });
  window.addEventListener("dragover", (event) => {
    if (!carriesFiles(event)) return;
    const isRefused = isCovered(event);
    if (isRefused) event.dataTransfer!.dropEffect = "none";
    showDropHint(!isRefused);
  });
  window.addEventListener("dragleave", (event) => {
    if (!event.relatedTarget) showDropHint(false);
  });
  // Browsers don't always report that files were dropped outside the window. While files are dragged there are no
  // pointer events, so any pointer event means that the drag has ended.
  firstInput.add({ id: "file-drop", events: ["pointermove"], see: () => showDropHint(false) });
  window.addEventListener("drop", (event) => {
    showDropHint(false);
    if (!carriesFiles(event)) return;
    event.preventDefault();
    if (isCovered(event)) return;
    const files = droppedFiles(event);
    if (!files.length) return;
    const inProject = event.target instanceof Element && event.target.closest('[data-panel="project"]');
    void App.importFiles(files, { add: !inProject });
  });
}
