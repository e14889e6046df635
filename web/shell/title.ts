import { App } from "../core/app";
import "../core/ports";

let prefix = "";

/** Text in front of the window's title while something long runs; the empty text takes it away. */
export function setTitlePrefix(text: string): void {
  prefix = text;
  updateTitle();
}

/** Shows the composition on screen and the unsaved mark in the menubar and in the window's title. */
export function updateTitle(): void {
  const name = (App.Viewer?.dispComp?.() ?? App.project?.comp)?.name ?? "";
  const { dirty } = App.state;
  const title = document.querySelector(".menubar .mb-title");
  const text = `${App.title} — ${name}${dirty ? " *" : ""}`;
  // Also the same text would have the page laid out anew.
  if (title && title.textContent !== text) title.textContent = text;
  const whole = `${prefix}${dirty ? "* " : ""}${name} - ${App.title}`;
  if (document.title !== whole) document.title = whole;
}
