import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import { Tracks } from "../../../model/tracks/api";
import { firstInput } from "../../../ui/first-input";
import { iconEl } from "../../../ui/icons";
import type { ParentingApi } from "../parenting-api";
import { Parenting } from "../parenting-api";

const { h } = util;

/** Whether Shift is pressed. The change event of a list doesn't report modifier keys. */
let shift = false;
firstInput.add({
  id: "parent-list",
  events: ["keydown", "keyup", "blur"],
  see(event) {
    const key = (event as KeyboardEvent).key === "Shift";
    if (key || event.target === window) shift = key && event.type === "keydown";
  },
});

function fill(list: HTMLSelectElement, layer: Layer, parents: readonly Layer[]): void {
  const rows = parents.length ? Tracks.rows() : [];
  const numbers = new Map(rows.map(({ id, index }) => [id, index + 1]));
  const option = ({ id, name, row }: Layer) =>
    h("option", { value: id, selected: id === layer.parent }, `${numbers.get(row ?? "") ?? ""}. ${name}`);
  list.replaceChildren(h("option", { value: "" }, "Không"), ...parents.map(option));
}

/**
 * Returns the layers that the user can choose as the parent of `child`. If a timeline row contains several clips, the
 * list contains only one of them, because the whole row acts as the parent.
 */
function possibleParents(child: Layer): Layer[] {
  const { time } = App.state;
  return Tracks.rows().flatMap(({ id, clips }) => {
    const parent = clips.find((clip) => clip.id === child.parent);
    const clip = parent ?? Tracks.activeClip(id, time) ?? clips[0];
    return id !== child.row && clip && Project.canParent(child, clip) ? [clip] : [];
  });
}

export const controls = {
  select({ id }) {
    const layer = () => App.getLayer(id);
    const list = h("select", {
      class: "f-input parent-list",
      title: "Lớp cha (Parent). Giữ Shift khi chọn = không bù vị trí",
    });
    const now = layer();
    const parent = App.getLayer(now?.parent);
    if (now) fill(list, now, parent ? [parent] : []);

    const fillAll = () => {
      const child = layer();
      if (child) fill(list, child, possibleParents(child));
    };
    // The list is filled each time the user is about to open it, because layers are added, renamed and moved while the
    // row stays. `focus` is needed too, because the arrow keys choose an entry without opening the list.
    for (const type of ["pointerdown", "focus"]) list.addEventListener(type, fillAll);
    // The list lies in a row of the timeline. Pressing it must not start a drag of this row.
    for (const type of ["pointerdown", "mousedown", "keydown"])
      list.addEventListener(type, (event) => event.stopPropagation());
    list.addEventListener("change", () => {
      const child = layer();
      if (child) Parenting.forLayer(child, list.value || null, !shift);
      // Not every layer can become the parent. So show which parent the layer really has now.
      fillAll();
      list.blur();
    });
    return list;
  },

  cell(layer) {
    const button = h(
      "button",
      {
        class: "tl-ib whip",
        type: "button",
        tabindex: -1,
        draggable: "false",
        title: "Pick whip: kéo thả lên lớp cha (thả ra ngoài = bỏ cha). Shift = không bù",
      },
      iconEl("whip", 13),
    );
    button.addEventListener("pointerdown", (press) => {
      if (press.button !== 0) return;
      press.stopPropagation();
      press.preventDefault();
      const now = App.getLayer(layer.id);
      if (now) Parenting.whip(press, now, button);
    });
    return h("span", { class: "tl-parent" }, button, Parenting.select(layer));
  },
} satisfies Partial<ParentingApi>;
