import { attributes } from "../../../model/attributes";
import type { Mask } from "../masks-api";

declare module "../../../model/attributes" {
  interface AttributeClip {
    masks?: Mask[];
  }
}

attributes.add({
  id: "masks",
  label: "Mặt nạ",
  order: 30,
  take: ({ masks }) => (masks?.length ? { masks } : undefined),
  put(job) {
    job.layer.masks = job.exchange("mask:", "mk", job.layer.masks, job.clip.masks ?? []);
    return true;
  },
});
