import type { Layer, PropValue } from "../../core/records";
import { Media } from "../../engine/media/api";
import { Renderer } from "../../engine/renderer/api";
import { newLayer } from "../../model/layer";
import { Project } from "../../model/project/api";
import { neededBy } from "../../model/refs";
import { Draw } from "./api";

/** Fields whose meaning doesn't depend on the size of the layer's picture, or that `enlargePicture` changes. */
const KNOWN_FIELDS = new Set([
  ...Object.keys(newLayer("", "", "", [0, 0])),
  ...["row", "parent", "matte", "flipH", "flipV", "shy", "label", "alphaLock"],
]);

const isVector = ({ data }: Layer): boolean =>
  Boolean(Media.get(data.mediaId)?.file?.type.toLowerCase().includes("svg"));

const sizeKeys = ({ keys }: Layer) => [...(keys.anchor ?? []), ...(keys.scale ?? [])];

/** Whether nothing else is measured in pixels of the layer's picture, such as masks, pins, or layers that follow it. */
function isAlone(layer: Layer): boolean {
  const fields = Object.entries(layer).filter(([, value]) => value !== undefined);
  return (
    fields.every(([field]) => KNOWN_FIELDS.has(field)) &&
    // Quick effects remember the values that they have replaced.
    sizeKeys(layer).every(({ fx }) => !fx) &&
    !Project.allLayers().some((other) => other !== layer && neededBy(other).has(layer.id))
  );
}

const times = <T extends PropValue | undefined>(value: T, factor: number): T =>
  Array.isArray(value) ? (value.map((v) => v * factor) as T) : value;

/**
 * Makes the picture of a vector graphic that is shown larger than it is as large as it is shown, and reduces the layer's
 * scale to match. Pixels in its original size would look coarse. Must run inside an edit, before the layer becomes a
 * drawing. Returns how many times larger the picture must be drawn.
 */
export function enlargePicture(layer: Layer, width: number, height: number, t: number): number {
  if (!isVector(layer) || !isAlone(layer)) return 1;
  const [a, b, c, d] = Renderer.worldMatrix(layer, t);
  const shown = Math.max(Math.hypot(a, b), Math.hypot(c, d));
  const factor = Math.min(shown, Draw.MAX_SIDE / Math.max(width, height));
  if (factor <= 1) return 1;
  layer.anchor = times(layer.anchor, factor);
  layer.scale = times(layer.scale, 1 / factor);
  for (const key of layer.keys.anchor ?? []) key.v = times(key.v, factor);
  for (const key of layer.keys.scale ?? []) key.v = times(key.v, 1 / factor);
  return factor;
}
