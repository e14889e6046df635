import { App } from "../../../../core/app";
import { isPictureAddress } from "../../../../core/picture-address";
import { takingTurns } from "../../../../core/turns";
import { util } from "../../../../core/util";
import { pickTool } from "../../../../shell/commands/list-entry";
import { UI } from "../../../../ui/api";
import { askName } from "../../../../ui/ask-name";
import { iconEl } from "../../../../ui/icons";
import type { LibraryItem } from "../../library-api";
import type { CharMotion } from "../../own-motions-api";
import { orShowError } from "../failure";
import { ampCtl, loopsField, speedField } from "../fields";
import { saving } from "./save";
import { choiceOf, focusChosen, isChosen, motionsOf, selecting, unfolded } from "./state";
import { applying } from "./use";

const { h } = util;
/**
 * Largest distance in pixels between the two presses of a double click. Fingers and pens don't hit the same point
 * twice.
 */
const DOUBLE_PRESS_DISTANCE_PX = 16;

function rename(item: LibraryItem, { id, name }: CharMotion): void {
  const run = (text: string) => void orShowError(saving.renameMotion(item.id, id, text));
  askName("Đổi tên chuyển động", name, run, { label: "Đổi tên", width: 360 });
}

/**
 * Asks before deleting a motion, since this can't be undone. Enter must not confirm: the user may have pressed Enter
 * to apply the motion.
 */
function remove(item: LibraryItem, { id, name }: CharMotion): void {
  UI.dialog({
    title: "Xác nhận",
    width: 380,
    content: h("p", { text: `Xóa chuyển động “${name}”?` }),
    buttons: [
      {
        label: "Đồng ý",
        run(close) {
          close();
          void orShowError(saving.removeMotion(item.id, id));
        },
      },
      { label: "Hủy", primary: true },
    ],
  });
}

const inTurn = takingTurns();

/**
 * Applies the animation that is selected in the library to its character. If the project doesn't contain the
 * character yet, the character is inserted first. Two calls at the same time would insert it twice, so a call waits
 * until the previous one has finished.
 */
export const applyChosen = (): Promise<void> =>
  inTurn(async () => {
    await orShowError(applying.applySelectedMotion(), "Không áp được chuyển động");
    focusChosen();
  });

const smallButton = (text: string, title: string, run: () => void) =>
  h("button", { type: "button", class: "cl-button", title, "aria-label": title, onclick: run }, text);

function row(item: LibraryItem, motion: CharMotion): HTMLElement {
  const { id, name, dur, thumb } = motion;
  const choose = () => selecting.selectMotion(item.id, id);
  const title =
    `Bấm = chọn • Enter hoặc nhấp đúp = áp tại đầu phát lên “${item.name}” đang chọn ` +
    "(không chọn thì chèn nhân vật kèm chuyển động)";
  const element = h(
    "div",
    { class: `cm-row${isChosen(item.id, id) ? " on" : ""}`, tabIndex: 0, title, dataset: { motion: id } },
    isPictureAddress(thumb) && h("img", { src: thumb, alt: "", draggable: "false" }),
    h("span", { class: "cm-name", text: name }),
    h("span", { class: "cm-time" }, `${Math.round(dur * 10) / 10}s`),
    smallButton("✎", "Đổi tên", () => rename(item, motion)),
    smallButton("✕", "Xóa chuyển động", () => remove(item, motion)),
  );
  element.addEventListener("pointerdown", (event) => {
    if ((event.target as Element).closest("button")) return;
    // The first press rebuilds the rows, so a double click is recognised by its position, not by its element.
    const twice = util.isDouble(`motion${id}`, event.clientX, event.clientY, DOUBLE_PRESS_DISTANCE_PX);
    event.preventDefault();
    choose();
    const removeChosen = () => isChosen(item.id, id) && selecting.selMotion() && remove(item, motion);
    pickTool(removeChosen, ".cl-panel");
    if (twice) void applyChosen();
  });
  return element;
}

function foot(item: LibraryItem): HTMLElement {
  const choice = choiceOf(item);
  const save = `Lưu keyframe Bộ xương đang quét chọn trên timeline thành chuyển động mới của “${item.name}”`;
  return h(
    "div",
    { class: "cm-foot" },
    smallButton("＋", save, () => saving.saveMotionDialog(item)),
    "Lặp",
    loopsField(choice, "Số lần lặp khi áp"),
    "Tốc độ ×",
    speedField(choice, "Tốc độ (× 1 = như lúc lưu)"),
    ampCtl(choice, "motion-amp"),
  );
}

/** Returns the list of motions below the card of a character; null if the item can't have motions. */
export function motionList(item: LibraryItem): HTMLElement | null {
  const motions = motionsOf(item);
  if (!item.skel && !motions.length) return null;
  const open = unfolded.has(item.id);
  const toggle = () => {
    if (open) unfolded.delete(item.id);
    else unfolded.add(item.id);
    App.CharLib?.repaint();
  };
  const head = h(
    "button",
    { type: "button", class: "cm-toggle", title: "Các chuyển động đã lưu của nhân vật này", onclick: toggle },
    iconEl("chevron", 11),
    `Chuyển động (${motions.length})`,
  );
  const none = "Chưa có. Quét chọn keyframe của Bộ xương trên timeline rồi bấm ＋.";
  const how = "Bấm chọn chuyển động rồi nhấn Enter (hoặc nhấp đúp) để áp tại đầu phát.";
  const list = h(
    "div",
    { class: `cm-list${open ? " open" : ""}`, draggable: "true" },
    head,
    open && [
      motions.map((motion) => row(item, motion)),
      foot(item),
      h("p", { class: "hint" }, motions.length ? how : none),
    ],
  );
  // These events must not reach the library card around the list. The card would be dragged, or insert its animated
  // character into the project.
  list.addEventListener("dragstart", (event) => event.preventDefault());
  for (const event of ["dblclick", "dragstart", "pointerdown"])
    list.addEventListener(event, (one) => one.stopPropagation());
  return list;
}
