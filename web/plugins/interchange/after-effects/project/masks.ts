import { App } from "../../../../core/app";
import type { AEMask } from "../../after-effects-api";
import { numberOf, pathOf, uniqueNames } from "../values";
import type { LayerJob } from "./build-state";

const NOTE = 'Mặt nạ: "Làm mờ viền" và "Mở rộng" của app xấp xỉ (không giống hệt) hiệu ứng tương ứng của AE.';

export function masksOf({ build, layer }: LayerJob): AEMask[] {
  const { Masks } = App;
  const masks = Masks?.list(layer) ?? [];
  if (!Masks || !masks.length) return [];
  build.warn(NOTE);
  const unique = uniqueNames();
  return masks.map((mask, i) => ({
    name: unique(mask.name || `Mặt nạ ${i + 1}`),
    mode: mask.mode || "add",
    inv: Boolean(mask.inverted),
    closed: mask.closed !== false,
    path: pathOf(layer, Masks.prop(mask, "path"), mask.path),
    feather: numberOf(layer, Masks.prop(mask, "feather"), mask.feather),
    opacity: numberOf(layer, Masks.prop(mask, "opacity"), mask.opacity, 100),
    expansion: numberOf(layer, Masks.prop(mask, "expansion"), mask.expansion),
  }));
}
