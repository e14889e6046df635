import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { attributes, seenValue } from "../../../model/attributes";

declare module "../../../model/attributes" {
  interface AttributeClip {
    colorOn?: boolean;
    color?: Record<string, SeenValue>;
  }
}

type Graded = Layer & { colorOn?: boolean };

const isSet = (layer: Layer, name: string) =>
  Anim.hasKeys(layer, name) || Math.abs(Number(Anim.getStatic(layer, name)) || 0) > 1e-6;

attributes.add({
  id: "color",
  label: "Chỉnh màu",
  order: 40,
  take(layer: Graded) {
    const names = App.Color?.isVisual(layer) ? App.Color.NAMES : [];
    if (!names.length || (layer.colorOn !== false && !names.some((name) => isSet(layer, name))))
      return undefined;
    const color = Object.fromEntries(names.map((name) => [name, seenValue(layer, name)]));
    return { color, colorOn: layer.colorOn };
  },
  put(job) {
    const layer: Graded = job.layer;
    const { color = {}, colorOn } = job.clip;
    if (!App.Color?.isVisual(layer)) return false;
    layer.colorOn = colorOn !== false;
    for (const [prop, value] of Object.entries(color)) job.putValue(prop, value);
    return true;
  },
});
