import type { Layer } from "../../../core/records";
import { attributes, seenValue } from "../../../model/attributes";
import { canSound } from "../../../model/layer";

const TRANSFORM = [
  ["pos", "Vị trí"],
  ["scale", "Tỷ lệ"],
  ["rotation", "Xoay"],
  ["opacity", "Độ trong (opacity)"],
  ["anchor", "Tâm xoay (điểm neo)"],
] as const;

/** Lets the user copy a single property, such as the position, from one clip to another. */
function addProperty(prop: string, label: string, order: number, applies: (layer: Layer) => boolean): void {
  attributes.add({
    id: prop,
    label,
    order,
    take: (layer) => (applies(layer) ? { values: { [prop]: seenValue(layer, prop) } } : undefined),
    put(job) {
      const value = job.clip.values?.[prop];
      if (!value || !applies(job.layer)) return false;
      job.putValue(prop, value);
      return true;
    },
    drives: (driven) => driven === prop && prop !== "volume",
  });
}

for (const [i, [prop, label]] of TRANSFORM.entries()) addProperty(prop, label, 10 + i, () => true);
addProperty("volume", "Âm lượng", 20, canSound);

export const EXPRESSIONS = "expr";

attributes.add({
  id: EXPRESSIONS,
  label: "Biểu thức",
  order: 50,
  take: ({ expr }) => (Object.keys(expr ?? {}).length ? { expr } : undefined),
  // Expressions aren't pasted here but later, after all other attributes. An expression may belong to a property that
  // only exists when another attribute has been pasted.
  put: () => false,
});
