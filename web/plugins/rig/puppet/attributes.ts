import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { type AttributeClip, attributes } from "../../../model/attributes";
import type { PuppetData } from "../puppet-api";

declare module "../../../model/attributes" {
  interface AttributeClip {
    puppet?: PuppetData;
  }
}

/**
 * Whether copied pins can be pasted onto the layer. Pins fit only pictures of the type and size for which they were
 * set. Other pictures would be torn.
 */
function fits(layer: Layer, { type, size }: AttributeClip): boolean {
  const ownSize = App.layerType(layer)?.getSize?.(layer, App.state.time);
  if (layer.type !== type || !ownSize || !size) return false;
  return Math.abs(ownSize.w - size.w) <= 1 && Math.abs(ownSize.h - size.h) <= 1;
}

attributes.add({
  id: "puppet",
  label: "Puppet (ghim biến dạng)",
  order: 90,
  take({ puppet }: Layer) {
    return puppet?.pins?.length ? { puppet } : undefined;
  },
  put(job) {
    const layer: Layer = job.layer;
    const { puppet } = job.clip;
    if (!puppet || !fits(layer, job.clip)) return `${layer.name} (Puppet không tương thích)`;
    layer.puppet = {
      ...util.clone(puppet),
      pins: job.exchange("pin:", "p", layer.puppet?.pins, puppet.pins),
    };
    return true;
  },
});
