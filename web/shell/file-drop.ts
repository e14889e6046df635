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
  const invite = (on: boolean) => root.classList.toggle("dropping", on);
  // When the pointer is released, browsers go by the last movement that the page has answered. After a quick drag it led
  // over something on the way, such as a button, and if that refused it, the drop is lost. So movements are accepted
  // everywhere, also for media that are dragged inside the page. Dragged text is left to the browser.
  const accept = (event: DragEvent) => {
    if (carriesFiles(event) || !event.dataTransfer?.types.includes("text/plain")) event.preventDefault();
  };
  window.addEventListener("dragenter", accept, { capture: true });
  window.addEventListener("dragover", accept, { capture: true });
  window.addEventListener("dragover", (event) => {
    if (!carriesFiles(event)) return;
    const refused = isCovered(event);
    if (refused) event.dataTransfer!.dropEffect = "none";
    invite(!refused);
  });
  window.addEventListener("dragleave", (event) => {
    if (!event.relatedTarget) invite(false);
  });
  // Browsers don't always report that files were dropped outside the window. While files are dragged there are no
  // pointer events, so any pointer event means that the drag has ended.
  firstInput.add({ id: "file-drop", events: ["pointermove"], see: () => invite(false) });
  window.addEventListener("drop", (event) => {
    invite(false);
    if (!carriesFiles(event)) return;
    event.preventDefault();
    if (isCovered(event)) return;
    const files = droppedFiles(event);
    if (!files.length) return;
    const inProject = event.target instanceof Element && event.target.closest('[data-panel="project"]');
    void App.importFiles(files, { add: !inProject });
  });
}
