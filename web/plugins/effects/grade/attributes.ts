/*
 * Lets a colour correction be taken from one visual layer and put on another, through the list of
 * attributes.
 */
import { attributes, seenValue } from "../../../model/attributes";
import { Color } from "../grade-api";
import { usedParams } from "./layer";
import { NAMES } from "./table";

declare module "../../../model/attributes" {
  interface AttributeClip {
    colorOn?: boolean;
    color?: Record<string, SeenValue>;
  }
}

attributes.add({
  id: "color",
  label: "Chỉnh màu",
  order: 40,
  take(layer) {
    // A layer without used values still counts if its correction is switched off, so that state is
    // carried along too.
    if (!Color.isVisual(layer) || (layer.colorOn !== false && !usedParams(layer).length)) return undefined;
    const color = Object.fromEntries(NAMES.map((name) => [name, seenValue(layer, name)]));
    return { color, colorOn: layer.colorOn };
  },
  put(job) {
    const { layer } = job;
    const { color = {}, colorOn } = job.clip;
    if (!Color.isVisual(layer)) return false;
    // A clip without colorOn switches the correction on.
    layer.colorOn = colorOn !== false;
    for (const [prop, value] of Object.entries(color)) job.putValue(prop, value);
    return true;
  },
});
