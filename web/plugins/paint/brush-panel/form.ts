/*
 * Builds the parameter form of the brush panel from a table of titled groups. Most rows are short
 * tuples that `schema` turns into range items; the others are schema items already. `buildForm`
 * passes them to `UI.buildSchema` with an accessor that reads and writes the parameters of one
 * kind through `Brush`. The kind is fixed when the form is built, so switching between brush and
 * eraser needs a new call.
 */
import type { SchemaItem } from "../../../core/defs";
import { util } from "../../../core/util";
import { Brush, type BrushKind, type BrushParams } from "../../../tools/brush/api";
import { type Field, UI } from "../../../ui/api";
import { chooseTip } from "./tip";

/**
 * A short form for the many sliders. The key is also the name of the parameter that the slider
 * edits.
 */
type Slider = [key: keyof BrushParams, label: string, min: number, max: number, suffix: string];
type Row = Slider | SchemaItem;

/**
 * Each option is a pair of the stored value and the text shown for it.
 */
const choice = (key: string, label: string, options: [string, string][]): SchemaItem => ({
  type: "select",
  key,
  label,
  options,
});

/** Returns the fields of the brush panel in groups. Some fields differ for the eraser. */
const groups = (kind: BrushKind, showMessage: (text: string) => void): [title: string, rows: Row[]][] => [
  [
    "Cơ bản",
    [
      ["size", "Cỡ", 1, kind === "eraser" ? 400 : 300, " px"],
      ["opacity", "Độ đậm (cả nét)", 1, 100, "%"],
      ["flow", "Flow (chồng đậm)", 1, 100, "%"],
      ["hardness", "Độ cứng", 0, 100, "%"],
      ["core", "Lõi sáng (trắng)", 0, 100, "%"],
      ["spacing", "Khoảng cách dấu", 1, 100, "% cỡ"],
      choice(
        "blend",
        "Blend / chế độ",
        kind === "eraser"
          ? [["erase", "Tẩy (erase)"]]
          : [
              ["normal", "Bình thường (normal)"],
              ["add", "Cộng sáng (Add)"],
              ["screen", "Screen"],
              ["erase", "Tẩy (erase)"],
            ],
      ),
    ],
  ],
  [
    "Đầu cọ",
    [
      {
        ...choice("tip", "Hình đầu cọ", [
          ["round", "Tròn"],
          ["square", "Vuông"],
          ["image", "Ảnh PNG"],
        ]),
        // The `tip` parameter is an object with a type and perhaps a picture, while a select works
        // with a plain text. So this row has its own `get` and `set`.
        get: () => Brush.get(kind).tip.type,
        set: (type: "round" | "square" | "image") => setTip(kind, type, showMessage),
      },
      { type: "button", label: "Tải PNG làm đầu cọ...", run: () => chooseTip(kind, showMessage) },
      ["angle", "Góc đầu cọ", -180, 180, "°"],
      { type: "checkbox", key: "followDir", label: "Xoay theo hướng nét" },
      ["roundness", "Độ dẹt (tròn → elip)", 5, 100, "%"],
    ],
  ],
  [
    "Rải ngẫu nhiên",
    [
      ["jitterSize", "Rung cỡ", 0, 100, "%"],
      ["jitterAngle", "Rung góc", 0, 180, "°"],
      ["scatter", "Tán vị trí", 0, 300, "% cỡ"],
    ],
  ],
  [
    "Kết cấu hạt (giấy)",
    [
      ["grain", "Độ hạt", 0, 100, "%"],
      ["grainScale", "Cỡ hạt", 1, 8, " px"],
    ],
  ],
  [
    "Nét & làm mượt (thay cho áp lực bút)",
    [
      ["taperIn", "Thon đầu nét", 0, 300, " px"],
      ["taperOut", "Thon đuôi nét", 0, 300, " px"],
      ["velocity", "Mỏng đi khi kéo nhanh", 0, 100, "%"],
      ["smooth", "Làm mượt (ổn định)", 0, 100, ""],
    ],
  ],
  [
    "Bút cảm ứng (Apple Pencil)",
    [
      ["pressureFlow", "Lực nhấn → lượng mực (airbrush)", 0, 100, "%"],
      ["pressureSize", "Lực nhấn → cỡ nét", 0, 100, "%"],
    ],
  ],
];

/** Sets the type of the brush's tip. For an image tip without a picture, the user is asked for one. */
function setTip(
  kind: BrushKind,
  type: "round" | "square" | "image",
  showMessage: (text: string) => void,
): void {
  // The tip may already have a picture, in which case choosing the image type needs no question.
  const { data } = Brush.get(kind).tip;
  // Round and square tips are set without `data`, as the picture has no use there.
  if (type !== "image") Brush.set(kind, "tip", { type });
  else if (data) Brush.set(kind, "tip", { type, data });
  else chooseTip(kind, showMessage);
}

/**
 * Tuples are told from finished items by being arrays. For example, `["angle", "Góc đầu cọ", -180,
 * 180, "°"]` becomes a range from -180 to 180 in steps of 1.
 */
const schema = (row: Row): SchemaItem => {
  if (!Array.isArray(row)) return row;
  const [key, label, min, max, suffix] = row;
  return { type: "range", key, label, min, max, step: 1, suffix };
};

/** Replaces the content of `box` by the fields for the brush's or the eraser's parameters. */
export function buildForm(box: HTMLElement, kind: BrushKind, showMessage: (text: string) => void): Field[] {
  // Without this, a second call would put the new fields below the old ones.
  box.replaceChildren();
  // Parameters are looked up at each call instead of being kept here, so a field that asks again
  // gets the current value.
  const accessor = {
    get: (key: string) => Brush.get(kind)[key as keyof BrushParams],
    set: (key: string, value: never) => Brush.set(kind, key as keyof BrushParams, value),
  };
  // The fields of the groups are joined into one list in the order shown, so the caller can handle
  // them without knowing the groups.
  return groups(kind, showMessage).flatMap(([title, rows]) => {
    // The title goes in before the group's fields are built into the same box, so it stands above
    // them.
    box.append(util.h("h4", { class: "bp-title" }, title));
    return UI.buildSchema(box, rows.map(schema), accessor);
  });
}
