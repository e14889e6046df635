/*
 * Builds the elements of the home screen and handles its header buttons and dropped files.
 * `buildScreen` appends another hidden screen to the page at each call, so the caller keeps the
 * returned parts and uses them again. Filling the grid and the texts is left to the caller.
 */
import { App } from "../../core/app";
import { util } from "../../core/util";
import logo from "../../icon.svg";
import { carriesFiles, droppedItems } from "../../ui/drop";
import { iconEl } from "../../ui/icons";
import { Projects } from "../store/api";
import { isEmpty } from "../store/session";
import { takeFiles } from "./actions";
import "./home.css";

const { h } = util;

/**
 * The parts that change after building: `el` and `close` are shown and hidden, the others get new
 * content at each refresh.
 */
export interface Screen {
  el: HTMLElement;
  close: HTMLElement;
  count: HTMLElement;
  grid: HTMLElement;
  foot: HTMLElement;
}

/** Whether the user can go back from the home screen to an open project. */
export const canGoBack = (): boolean => Projects.current !== null || !isEmpty();

/** Lets the user choose a project file. */
export function openFile(): void {
  // Also takes the home screen off the list of open dialogs, so that the editor receives the keys
  // again.
  Projects.hideHome();
  void App.ProjectFile.open();
}

function buttons(close: HTMLElement): HTMLElement {
  // Without `Support`, its button and the guide button are both left out.
  const { Support } = App;
  const title = "Hướng dẫn cài đặt & sao lưu";
  const guide = () => Support?.guide();
  return h(
    "div",
    { class: "pm-acts" },
    Support && [
      Support.button({ cls: "pm-support" }),
      h("button", { class: "btn", type: "button", title, onclick: guide }, iconEl("book"), "Hướng dẫn"),
    ],
    h("button", { class: "btn", type: "button", onclick: openFile }, iconEl("open"), "Mở tệp .kivrel…"),
    close,
  );
}

function onDrop(event: DragEvent): void {
  // Other drags, such as selected text, keep the browser's own behaviour.
  if (!carriesFiles(event)) return;
  event.preventDefault();
  // Keep the event from the editor behind the home screen, which would import the dropped files into the open
  // project.
  event.stopPropagation();
  // The editor doesn't get this event, so its drop highlight has to be removed here.
  document.getElementById("app")?.classList.remove("dropping");
  // Read before any asynchronous work, because the browser gives access to the dropped data only
  // while the event is being handled.
  const items = droppedItems(event);
  if (items.length) void takeFiles(items);
}

export function buildScreen(): Screen {
  const title = "Quay lại dự án đang mở (Esc)";
  const onclick = () => Projects.hideHome();
  const close = h(
    "button",
    { class: "btn ghost pm-close", type: "button", title, "aria-label": title, onclick },
    iconEl("close"),
  );
  const count = h("div", { class: "pm-count" });
  const grid = h("div", { class: "pm-grid" });
  const foot = h("div", { class: "pm-foot" });
  const sign = h("img", { src: logo, width: 20, height: 20, alt: "" });
  const name = h(
    "div",
    { class: "pm-title" },
    sign,
    h("b", { text: App.title || "Kivrel" }),
    ` v${App.version}`,
  );
  const head = h("div", { class: "pm-head" }, name, buttons(close));
  // Starts hidden, and `homeOpen` reads this same property to tell whether the screen is visible.
  const el = h("div", { id: "pm-home", class: "pm-screen", hidden: true }, head, count, grid, foot);
  el.addEventListener("drop", onDrop);
  document.body.append(el);
  return { el, close, count, grid, foot };
}
