/*
 * Supplies two packs of effects as plain data, in the form that pack files have. Small helpers
 * turn rows into keyframes whose values are mostly relative to the layer's own, so one recipe
 * suits layers of different sizes and places. Apart from the deforming effects, which end on
 * zeros, each track ends on the layer's own value and so leaves the layer as it was. Both packs
 * are functions that build new objects on each call.
 */
import type { PropValue } from "../../../core/records";
import type { Interpolation } from "../../../model/layer";
import type { EffectAnchor, EffectPack, QuickEffect, RecipeKey, ValueSpec } from "../quick-fx-api";
import { FORMAT } from "./packs";

/**
 * `at` lies between 0 and 1, as a fraction of the effect's duration.
 */
type Row = [at: number, v: ValueSpec, interp: Interpolation];

/**
 * Neither checks nor sorts the rows, so they have to be given in ascending order of time.
 */
const keys = (...rows: Row[]): RecipeKey[] => rows.map(([at, v, interp]) => ({ at, v, interp }));
/** Stands for the value that the layer has without the effect. */
const ownValue = "current";
/**
 * `valueOfSpec` multiplies this offset by the intensity: with 12 and an intensity of 0.5, a
 * rotation of 10 becomes 16.
 */
const ownValuePlus = (value: PropValue): ValueSpec => ({ add: value });
/**
 * The factor is given twice, once for each component of the scale. A factor of 1.15 turns [50, 50]
 * into [57.5, 57.5], and a stretched layer keeps its proportions.
 */
const ownValueTimes = (factor: number): ValueSpec => ({ mul: [factor, factor] });
/**
 * Returns keyframes that shake a layer. Each row contains a time, as a fraction of the effect's duration, and how far
 * the layer's value is moved at this time.
 */
const shakingKeys = (...rows: [at: number, difference: PropValue][]): RecipeKey[] =>
  keys([0, ownValue, "linear"], ...rows.map(([at, value]): Row => [at, ownValuePlus(value), "linear"]), [
    1,
    ownValue,
    "ease",
  ]);
/** Returns keyframes that scale a layer by `factor` at the time `at`, and then back to its normal size. */
const punchKeys = (at: number, factor: number) =>
  keys([0, ownValue, "easeOut"], [at, ownValueTimes(factor), "easeIn"], [1, ownValue, "ease"]);

/**
 * The id is used as given. The built-in effects carry their pack's prefix already, while the ids
 * in the sample pack have none: `parsePack` adds it when such a pack is imported.
 */
const effect = (
  id: string,
  name: string,
  category: string,
  duration: number,
  anchor: EffectAnchor,
  description: string,
  tracks: Record<string, RecipeKey[]>,
): QuickEffect => ({ id, name, category, duration, anchor, intensity: 1, description, recipe: { tracks } });

/** The built-in pack of quick effects. It is always available, and never stored or exported. */
export const builtinPack = (): EffectPack => ({
  format: FORMAT,
  version: 1,
  packId: "builtin",
  packName: "Có sẵn",
  author: "Selvaro",
  description: "",
  createdAt: "",
  effects: [
    effect("builtin:pop-in", "Nảy bật vào", "in", 0.5, "in", "Phóng từ 0 lên hơi quá, rồi về tỉ lệ gốc.", {
      scale: keys([0, [0, 0], "easeOut"], [0.7, ownValueTimes(1.15), "easeIn"], [1, ownValue, "ease"]),
      opacity: keys([0, 0, "easeOut"], [0.55, ownValue, "ease"]),
    }),
    effect(
      "builtin:shake",
      "Rung lắc nhấn mạnh",
      "emphasis",
      0.45,
      "playhead",
      "Rung vị trí / xoay ngắn quanh đầu phát.",
      {
        pos: shakingKeys([0.15, [-14, 0]], [0.3, [12, 2]], [0.45, [-9, -1]], [0.6, [7, 1]], [0.78, [-3, 0]]),
        rotation: shakingKeys([0.2, -7], [0.4, 6], [0.65, -3]),
      },
    ),
    effect(
      "builtin:zoom-punch",
      "Thu phóng mượt",
      "emphasis",
      0.55,
      "playhead",
      "Phóng to rồi về tỉ lệ gốc, êm.",
      { scale: punchKeys(0.45, 1.22) },
    ),
    effect("builtin:slide-in", "Trượt vào", "in", 0.55, "in", "Trượt từ dưới lên và hiện dần.", {
      pos: keys([0, ownValuePlus([0, 80]), "easeOut"], [1, ownValue, "ease"]),
      opacity: keys([0, 0, "easeOut"], [0.7, ownValue, "ease"]),
    }),
    effect("builtin:swing", "Đung đưa", "loop", 0.8, "playhead", "Đưa xoay qua lại rồi về chỗ cũ.", {
      rotation: keys(
        [0, ownValue, "easeOut"],
        [0.25, ownValuePlus(12), "easeIn"],
        [0.55, ownValuePlus(-9), "easeIn"],
        [0.8, ownValuePlus(4), "ease"],
        [1, ownValue, "ease"],
      ),
    }),
  ],
});

/**
 * The undeformed state. Callers pass the length of the shape, so that each key of a track has the
 * same number of components to interpolate between.
 */
const zeros = (count: number) => Array<number>(count).fill(0);
/**
 * Two numbers for each of the four corners, 8 in all. The same array goes into every sample pack,
 * so code that uses the keys must not write to it; `valueOfSpec` hands out a copy when the layer's
 * value is an array.
 */
const TILT = [0, 0, 0.18, 0.06, 0.16, -0.04, -0.04, 0.02];
/**
 * Two numbers for each of the 9 points of a 3×3 grid, 18 in all. Like `TILT`, this array is shared
 * between calls and has to stay unchanged.
 */
const WAVE = [0, 0, 0, 0.187, 0, 0, 0.06545, 0, 0.06545, 0.14025, 0.06545, 0, 0, 0, 0, 0.187, 0, 0];
/** Returns keyframes that deform the layer and restore it. */
const deformingKeys = (at: number, shape: number[]) =>
  keys([0, zeros(shape.length), "easeOut"], [at, shape, "easeIn"], [1, zeros(shape.length), "ease"]);

/** A complete example pack, from which users can create their own. */
export const samplePack = (): EffectPack => ({
  format: FORMAT,
  version: 1,
  packId: "goi-hieu-ung-mau",
  packName: "Gói Hiệu Ứng Mẫu — Biến hình & Nổi bật",
  author: "Selvaro",
  description:
    "Gói mẫu 5 hiệu ứng (nảy, rung, nghiêng 3D Distort, sóng Warp, thu phóng) — kéo thả tệp .kivfx hoặc bấm Nhập gói (cũng nhận .svlfx).",
  createdAt: "2026-11-27T00:00:00.000Z",
  effects: [
    effect(
      "nay-bat-vao",
      "Nảy bật vào",
      "in",
      0.55,
      "in",
      "Phóng từ 0, nảy nhẹ, về tỉ lệ gốc — đặt tại điểm vào của lớp.",
      {
        scale: keys([0, [0, 0], "easeOut"], [0.65, ownValueTimes(1.18), "easeIn"], [1, ownValue, "ease"]),
        opacity: keys([0, 0, "easeOut"], [0.5, ownValue, "ease"]),
      },
    ),
    effect(
      "rung-lac",
      "Rung lắc nhấn mạnh",
      "emphasis",
      0.5,
      "playhead",
      "Rung vị trí và xoay ngắn để nhấn mạnh tại đầu phát.",
      {
        pos: shakingKeys(
          [0.12, [-16, 1]],
          [0.28, [14, -2]],
          [0.44, [-10, 2]],
          [0.62, [7, -1]],
          [0.8, [-3, 0]],
        ),
        rotation: shakingKeys([0.2, -8], [0.45, 6], [0.7, -3]),
      },
    ),
    effect(
      "nghieng-3d",
      "Nghiêng 3D (Distort)",
      "distort",
      0.7,
      "playhead",
      "Kéo 4 góc phối cảnh (Biến dạng) để lớp nghiêng như mặt phẳng 3D, rồi về chỗ.",
      { distort: deformingKeys(0.55, TILT) },
    ),
    effect(
      "song-uon",
      "Sóng uốn mềm (Warp)",
      "warp",
      0.85,
      "playhead",
      "Uốn lưới 3×3 theo mẫu Lượn sóng rồi trở về phẳng.",
      { warp: deformingKeys(0.5, WAVE) },
    ),
    effect("thu-phong-muot", "Thu phóng mượt", "emphasis", 0.6, "playhead", "Phóng to êm rồi về tỉ lệ gốc.", {
      scale: punchKeys(0.4, 1.25),
    }),
  ],
});
