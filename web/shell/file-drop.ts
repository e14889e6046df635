import { App } from "../core/app";

const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes("Files") === true;

/** Files dropped anywhere are imported; panels with a place of their own for them stop the drop. */
export function followFileDrops(root: HTMLElement): void {
  window.addEventListener("dragover", (event) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    root.classList.add("dropping");
  });
  window.addEventListener("dragleave", (event) => {
    if (!event.relatedTarget) root.classList.remove("dropping");
  });
  window.addEventListener("drop", (event) => {
    root.classList.remove("dropping");
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length === 0) return;
    event.preventDefault();
    const inProject = event.target instanceof Element && event.target.closest('[data-panel="project"]');
    void App.importFiles(files, { add: !inProject });
  });
}
