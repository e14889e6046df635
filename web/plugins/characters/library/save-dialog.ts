/*
 * Asks for the name, category and skeleton kind before the selected layers are saved in the
 * library. `saveDialog` takes the source once, derives the suggested values from its rig plan and
 * puts them in one `Choice`. The fields of `form` change that object directly, and the save button
 * reads it when it is clicked.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { checkLine } from "../../../ui/check-line";
import { typeFirst } from "../../../ui/dialog";
import type { SkeletonKind } from "../auto-rig-api";
import { type CharCategory, CharLib, type SaveSource } from "../library-api";
import { kinds } from "./kinds";
import { isComplete, NOTHING_SELECTED, rigPlan, skeletonsIn, untilAnalysed } from "./save";
import { layersOf } from "./source";
import { orShowError } from "./store";

const { h } = util;

const MOTIONS =
  'Chuyển động lưu riêng: mở "▾ Chuyển động" dưới thẻ nhân vật trong Thư viện, quét chọn keyframe rồi bấm ＋.';

interface Choice {
  name: string;
  category: CharCategory;
  skeleton: SkeletonKind;
  autoRig: boolean;
}

/**
 * A skeleton takes precedence over a rig, and a rig over plain layers. With 7 layers of which 1 is
 * a skeleton, the text speaks of 6 accompanying layers.
 */
function hintOf(source: SaveSource): string {
  const { ch: character, kind } = source;
  const count = layersOf(source).length;
  const skeletons = skeletonsIn(source).length;
  if (skeletons) {
    const what = `Nhân vật dùng Bộ xương (${count - skeletons} lớp đi kèm) — lưu bộ xương, chỗ gắn, điểm xoay và TƯ THẾ đang xem.`;
    return CharLib.cardParts.has("motions") ? `${what} ${MOTIONS}` : what;
  }
  if (character) {
    return `Nhân vật đã rig (${Object.keys(character.parts).length} bộ phận) — lưu cả rig, điểm xoay, keyframe.`;
  }
  return kind === "comp" ? "Lưu cả bố cục (lớp comp) này." : `Lưu ${count} lớp đang chọn.`;
}

function form(choice: Choice, parts: number): HTMLElement {
  const skeletons = Object.entries(App.CharRig?.SKELETONS ?? {});
  const el = h("div");
  UI.buildSchema(
    el,
    [
      { type: "text", label: "Tên: ", key: "name" },
      { type: "select", label: "Loại: ", key: "category", options: Object.entries(kinds.CATS) },
      {
        type: "select",
        label: "Kiểu khung xương: ",
        key: "skeleton",
        options: skeletons,
        // Without the rigging feature there are no skeleton kinds to choose from, so the field is
        // left out.
        when: () => skeletons.length > 0,
      },
    ],
    {
      get: (key) => choice[key as keyof Choice],
      set: (key, value) => Object.assign(choice, { [key]: value }),
    },
  );
  // The checkbox is only offered if rigging was suggested. It starts ticked, in agreement with
  // `choice.autoRig`; otherwise that value stays false.
  if (choice.autoRig) {
    const text = `Tự động rig trước khi lưu (tìm thấy ${parts} bộ phận có tên chuẩn)`;
    const rig = (on: boolean) => {
      choice.autoRig = on;
    };
    el.append(checkLine(text, true, rig));
  }
  return el;
}

export async function saveDialog(): Promise<void> {
  const src = CharLib.source();
  if (!src) {
    UI.toast(NOTHING_SELECTED, "warn");
    return;
  }
  // Must finish before `rigPlan` is called, because the plan depends on the analysed pictures.
  await untilAnalysed(src);
  const plan = rigPlan(src)?.plan;
  // A plan suggests a person even if it is too small for rigging. With 3 recognised parts the
  // category is "nguoi" but `autoRig` is false; from 4 parts on, rigging is suggested too.
  const choice: Choice = {
    name: src.name,
    category: src.ch || skeletonsIn(src).length || plan ? "nguoi" : "dovat",
    skeleton: src.ch?.skeleton ?? plan?.suggest ?? "real",
    autoRig: Boolean(plan && isComplete(plan)),
  };
  const save = () => {
    const { name, category, skeleton, autoRig } = choice;
    // The skeleton kind counts only for persons. With null, `CharLib.save` falls back to the kind
    // in an existing rig.
    const kind = category === "nguoi" ? skeleton : null;
    return CharLib.save({ name: name.trim() || src.name, category, skeleton: kind, autoRig, src });
  };
  const fields = form(choice, plan?.count ?? 0);
  const dialog = UI.dialog({
    title: "Lưu vào thư viện",
    width: 460,
    content: [fields, h("p", { class: "hint" }, hintOf(src))],
    buttons: [
      { label: "Hủy" },
      {
        label: "Lưu",
        primary: true,
        run(close) {
          // The dialog closes at once, and saving goes on without it.
          close();
          void orShowError(save());
        },
      },
    ],
  });
  typeFirst(dialog, fields.querySelector("input")!);
}
