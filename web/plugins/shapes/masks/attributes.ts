import type { Layer } from "../../../core/records";
import { attributes, type Marked } from "../../../model/attributes";

declare module "../../../model/attributes" {
  interface AttributeClip {
    masks?: Marked[];
  }
}

type Masked = Layer & { masks?: Marked[] };

attributes.add({
  id: "masks",
  label: "Mặt nạ",
  order: 30,
  take({ masks }: Masked) {
    return masks?.length ? { masks } : undefined;
  },
  put(job) {
    const layer: Masked = job.layer;
    layer.masks = job.exchange("mask:", "mk", layer.masks, job.clip.masks ?? []);
    return true;
  },
});
