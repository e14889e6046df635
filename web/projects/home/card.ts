/*
 * Builds the tiles of the home screen's grid: one that creates a project, and one for each stored
 * project with its picture, name, details and menu button. Both kinds get their click and Enter
 * handling from `makeClickable`, while the menu opens from the button or by a right click. The
 * tiles keep nothing up to date themselves: they show the metadata they were built from until the
 * list is redrawn.
 */
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { iconButton, iconEl } from "../../ui/icons";
import { type LibraryProjectMeta, Projects } from "../store/api";
import { cardMenu } from "./actions";
import { cardText, durationText } from "./texts";

const { h } = util;

/**
 * Makes the card react to a click and to Enter like a button. It can't be a real button because it contains the menu
 * button.
 */
function makeClickable(card: HTMLElement, run: () => void): HTMLElement {
  card.addEventListener("click", run);
  card.addEventListener("keydown", (event) => {
    // Enter on the menu button bubbles up to the card, and the check of the target leaves it to
    // that button. A held key must not run the action repeatedly.
    if (event.target !== card || event.key !== "Enter" || event.repeat) return;
    event.preventDefault();
    run();
  });
  return card;
}

export function newCard(): HTMLElement {
  const card = h(
    "div",
    { class: "pm-card pm-new", role: "button", tabindex: 0, dataset: { id: "new" } },
    h("div", { class: "pm-th" }, iconEl("plus", 40)),
    h("div", { class: "pm-info" }, h("div", { class: "pm-name", text: "Tạo dự án mới" })),
  );
  return makeClickable(card, () => void Projects.create());
}

function thumbBox({ thumb, duration, width, height }: LibraryProjectMeta): HTMLElement {
  // An unknown or zero size counts as not tall. 1080×1920 is tall, 1920×1080 and a square are not.
  const tall = width && height && width < height;
  return h(
    "div",
    { class: tall ? "pm-th tall" : "pm-th" },
    thumb
      ? h("img", { src: thumb, alt: "", draggable: "false" })
      : h("span", { class: "pm-noth" }, iconEl("film", 32)),
    duration > 0 && h("span", { class: "pm-dur", text: durationText(duration) }),
  );
}

function moreButton(meta: LibraryProjectMeta): HTMLElement {
  const title = "Đổi tên / Nhân bản / Xóa";
  const open = (event: MouseEvent) => {
    // Otherwise the click would reach the card too and open the project behind the menu.
    event.stopPropagation();
    // `button` is declared further down, which works because this function first runs on a click,
    // after the assignment.
    const { left, bottom } = button.getBoundingClientRect();
    UI.popupMenu(cardMenu(meta), left, bottom);
  };
  const button = iconButton("more", title, open);
  button.classList.add("pm-more");
  return button;
}

export function projectCard(meta: LibraryProjectMeta): HTMLElement {
  const { id } = meta;
  const name = meta.name || "Dự án";
  const card = h(
    "div",
    {
      class: id === Projects.current ? "pm-card cur" : "pm-card",
      role: "button",
      tabindex: 0,
      dataset: { id },
    },
    thumbBox(meta),
    h(
      "div",
      { class: "pm-info" },
      h("div", { class: "pm-name", title: name, text: name }),
      h("div", { class: "pm-sub", text: cardText(meta) }),
    ),
    moreButton(meta),
  );
  card.addEventListener("contextmenu", (event) => {
    event.preventDefault();
    UI.popupMenu(cardMenu(meta), event.clientX, event.clientY);
  });
  return makeClickable(card, () => void Projects.open(id));
}
