import { App } from "../core/app";
import { firstInput } from "../ui/first-input";

const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") === true;

/** Behind a dialog or a running save nothing may change. */
const isCovered = ({ target }: Event) => target instanceof Element && !!target.closest(".dlg-overlay");

/** Files dropped anywhere are imported; panels with a place of their own for them stop the drop. */
export function followFileDrops(root: HTMLElement): void {
  const invite = (on: boolean) => root.classList.toggle("dropping", on);
  window.addEventListener("dragover", (event) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    const refused = isCovered(event);
    if (refused) event.dataTransfer!.dropEffect = "none";
    invite(!refused);
  });
  window.addEventListener("dragleave", (event) => {
    if (!event.relatedTarget) invite(false);
  });
  // A drag given up elsewhere is not always reported, but while one goes on the pointer is silent.
  firstInput.add({ id: "file-drop", events: ["pointermove"], see: () => invite(false) });
  window.addEventListener("drop", (event) => {
    invite(false);
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length === 0) return;
    event.preventDefault();
    if (isCovered(event)) return;
    const inProject = event.target instanceof Element && event.target.closest('[data-panel="project"]');
    void App.importFiles(files, { add: !inProject });
  });
}
