import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { withoutAutoKey } from "../../../model/anim/auto-key";
import { Project } from "../../../model/project/api";

/** What those of the layers hang on that hang on anything else, such as the head on which mouths lie. */
export function carrierOf(layers: readonly Layer[], t: number): Layer | null {
  const parents = layers.flatMap((layer) => Renderer.parentOf(layer, t) ?? []);
  const [carrier, ...others] = new Set(parents.filter((parent) => !layers.includes(parent)));
  return others.length ? null : (carrier ?? null);
}

/** A layer that shows the pictures of others goes along as they did. */
export function hangOn(layer: Layer, carrier: Layer | null): void {
  if (carrier) withoutAutoKey(() => Project.setParent(layer, carrier, true));
}
