/*
 * Lets the user narrow down a paste before it happens. The checkboxes edit a local set of group
 * ids and the select edits a local flag. Closing the dialog with the primary button hands both to
 * `Attrs.paste`; until then no layer changes.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import type { AttributeClip, AttributeGroup } from "../../../model/attributes";
import { UI } from "../../../ui/api";
import { Attrs } from "../clip-attributes-api";
import { isSource } from "./take";
import "./dialog.css";

const { h } = util;

/** Lets the user choose which attributes to paste, and whether to include keyframes. */
export function pasteDialog(clip: AttributeClip): void {
  // A separate set, because the checkboxes change it. The groups of the held clip stay complete
  // for the next paste.
  const chosen = new Set<string>(clip.groups);
  let keyframes = true;
  const row = ({ id, label }: AttributeGroup) => {
    // Groups that the clip doesn't contain are still listed, but unchecked and disabled, so their
    // ids can't get into `chosen`.
    const isCopied = clip.groups.has(id);
    const onchange = () => void (input.checked ? chosen.add(id) : chosen.delete(id));
    const input = h("input", { type: "checkbox", checked: isCopied, disabled: !isCopied, onchange });
    return h(
      "label",
      { class: isCopied ? "attr-row" : "attr-row off" },
      input,
      isCopied ? label : `${label} (không có)`,
    );
  };
  const mode = UI.field.select({
    options: [
      ["keys", "Keyframe (dán tương đối theo đầu clip đích)"],
      ["values", "Chỉ giá trị (tại đầu phát lúc sao chép)"],
    ],
    // Matches the initial `keyframes = true`. Both must change together if the default changes.
    get: () => "keys",
    set: (value: string) => void (keyframes = value === "keys"),
  });
  const targets = App.getSelectedLayers().filter((layer) => !isSource(layer, clip)).length;
  UI.dialog({
    title: "Dán đặc biệt thuộc tính",
    width: 440,
    content: [
      h("div", { class: "hint", text: `Nguồn: "${clip.srcName}" • đích: ${targets} clip đang chọn` }),
      h("div", { class: "attr-rows" }, Attrs.GROUPS.map(row)),
      h("div", { class: "attr-mode" }, UI.row("Kiểu dán", mode.el)),
    ],
    buttons: [
      { label: "Hủy" },
      {
        label: "Dán",
        primary: true,
        // `undefined` makes `paste` fall back to the layers that are selected at this moment.
        run(close) {
          close();
          Attrs.paste(undefined, { groups: chosen, keyframes });
        },
      },
    ],
  });
}
