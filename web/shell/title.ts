import { App } from "../core/app";
import "../core/ports";

let prefix = "";

/** Puts a text in front of the window's title during long work. An empty text removes it. */
export function setTitlePrefix(text: string): void {
  prefix = text;
  updateTitle();
}

/** Shows the composition's name and a mark for unsaved changes in the menubar and in the window's title. */
export function updateTitle(): void {
  const name = (App.Viewer?.dispComp?.() ?? App.project?.comp)?.name ?? "";
  const { dirty } = App.state;
  const title = document.querySelector(".menubar .mb-title");
  const text = `${App.title} — ${name}${dirty ? " *" : ""}`;
  // Setting an equal text would still cost layout time.
  if (title && title.textContent !== text) title.textContent = text;
  const whole = `${prefix}${dirty ? "* " : ""}${name} - ${App.title}`;
  if (document.title !== whole) document.title = whole;
}
