import { carriesFiles, droppedFiles } from "../../../../ui/drop";
import { CharLib } from "../../library-api";
import { orShowError } from "../store";

/**
 * Imports files into the library when the user drops them on the library panel. The drop event must not reach the
 * page, which would add the files to the project.
 */
export function takeFiles(panel: HTMLElement): void {
  const invite = (on: boolean) => panel.classList.toggle("dropping", on);
  panel.addEventListener("dragover", (event) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer!.dropEffect = "copy";
    document.getElementById("app")?.classList.remove("dropping");
    invite(true);
  });
  panel.addEventListener("dragleave", (event) => {
    if (!panel.contains(event.relatedTarget as Node | null)) invite(false);
  });
  panel.addEventListener("drop", (event) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    invite(false);
    const files = droppedFiles(event);
    if (files.length) void orShowError(CharLib.importLibFiles(files));
  });
}
