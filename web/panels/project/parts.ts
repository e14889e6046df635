import { App } from "../../core/app";
import type { Composition } from "../../core/records";
import { util } from "../../core/util";
import { DRAGGED_ITEM } from "../../engine/media/api";
import { iconButton } from "../../ui/icons";

const { h } = util;

export const compFacts = ({ width, height, fps, duration }: Composition): string =>
  `${width}×${height} • ${fps} fps • ${util.fmtShort(duration)}`;

export function smallButton(label: string, title: string | undefined, run: () => void): HTMLButtonElement {
  return h("button", { type: "button", class: "btn small", title, onclick: run }, label);
}

/** Creates a delete button that is visible only while the pointer is over the row. */
export function deleteButton(title: string, onclick: () => void): HTMLButtonElement {
  const button = iconButton("close", title, onclick, 12);
  button.classList.add("mi-del");
  return button;
}

/** Creates the ＋ button at the end of a row. */
export function addButton(title: string): HTMLButtonElement {
  const button = iconButton("plus", title, undefined, 14);
  button.classList.add("mi-add");
  return button;
}

/** Lets a row of the project panel be dragged onto the viewer and the timelines. */
export function dragAs(row: HTMLElement, id: string, name: string): void {
  row.draggable = true;
  row.addEventListener("dragstart", (event) => {
    App.state.dragMedia = id;
    event.dataTransfer?.setData(DRAGGED_ITEM, id);
    if (!event.dataTransfer) return;
    event.dataTransfer.effectAllowed = "copy";
    // Show a small label at the pointer during the drag. An image of the whole row, the browser's default, would hide
    // the drop position.
    const dragLabel = h("div", { class: "mi-dragged", text: name });
    document.body.append(dragLabel);
    event.dataTransfer.setDragImage(dragLabel, -14, dragLabel.offsetHeight + 10);
    setTimeout(() => dragLabel.remove());
  });
  row.addEventListener("dragend", () => {
    App.state.dragMedia = null;
  });
}

export const texts = (name: string, facts: string, nameTitle?: string): HTMLElement =>
  h(
    "div",
    { class: "mi-texts" },
    h("div", { class: "mi-name", title: nameTitle, text: name }),
    h("div", { class: "hint", text: facts }),
  );
