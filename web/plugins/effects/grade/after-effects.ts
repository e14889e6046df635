import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { ColorApi } from "../grade-api";
import { type AEEffect, Color, type EffectValue } from "../grade-api";
import type { GradeId } from "./formula";

const TINY = 1e-6;
/**
 * Factor that converts temperature and tint into the midtone colour balance of After Effects, which looks similar.
 */
const MIDTONE_FACTOR = 0.7;

interface Mapping extends Omit<AEEffect, "props"> {
  /**
   * For each property of the effect: its internal and its English name in After Effects, the parameter of the colour
   * correction that supplies its value, and the factor by which this value is multiplied.
   */
  props: [match: string, alt: string, id: GradeId, factor?: number][];
}

const EFFECTS: Mapping[] = [
  {
    match: "ADBE Brightness & Contrast 2",
    name: "Brightness & Contrast",
    fallback: "ADBE Brightness & Contrast",
    props: [
      ["ADBE BrightnessContrast-0001", "Brightness", "brightness"],
      ["ADBE BrightnessContrast-0002", "Contrast", "contrast"],
    ],
  },
  {
    match: "ADBE Exposure2",
    name: "Exposure",
    props: [["ADBE Exposure2-0001", "Exposure", "exposure"]],
  },
  {
    match: "ADBE HUE SATURATION",
    name: "Hue/Saturation",
    props: [
      ["ADBE HUE SATURATION-0002", "Master Hue", "hue"],
      ["ADBE HUE SATURATION-0003", "Master Saturation", "saturation"],
    ],
  },
  {
    match: "ADBE Color Balance",
    name: "Color Balance",
    note: "Nhiệt độ màu / Tint được xấp xỉ bằng Color Balance (midtones).",
    props: [
      ["ADBE Color Balance-0004", "Midtones Red", "temperature", MIDTONE_FACTOR],
      ["ADBE Color Balance-0006", "Midtones Blue", "temperature", -MIDTONE_FACTOR],
      ["ADBE Color Balance-0005", "Midtones Green", "tint", MIDTONE_FACTOR],
    ],
  },
];

const finite = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0);

const isUsed = (value: EffectValue): boolean =>
  "keys" in value ? value.keys.some(({ v }) => Math.abs(v) > TINY) : Math.abs(value.v) > TINY;

function times(value: EffectValue, factor: number): EffectValue {
  // Adding 0 converts a negative zero to 0.
  const scaled = (v: number) => v * factor + 0;
  if (!("keys" in value)) return { v: scaled(value.v) };
  return { keys: value.keys.map((key) => ({ ...key, v: scaled(key.v) })) };
}

/** Converts a colour correction to effects of After Effects. */
export const afterEffects = {
  keyOrVal(layer: Layer, id: GradeId): EffectValue {
    if (!Anim.hasKeys(layer, id)) return { v: finite(Anim.getStatic(layer, id)) };
    const keys = Anim.sorted(layer, id);
    return { keys: keys.map((key) => ({ t: Number(key.t), v: finite(key.v), i: Anim.interpOf(key) })) };
  },

  aeEffects(layer) {
    if (!layer || layer.colorOn === false) return [];
    const used = EFFECTS.filter(({ props }) => props.some(([, , id]) => isUsed(Color.keyOrVal(layer, id))));
    return used.map(({ props, ...effect }) => ({
      ...effect,
      props: props.map(([match, alt, id, factor = 1]) => ({
        match,
        alt,
        rec: times(Color.keyOrVal(layer, id), factor),
      })),
    }));
  },
} satisfies Partial<ColorApi>;
