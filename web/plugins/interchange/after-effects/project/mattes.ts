import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import type { AELayer, AELayerBase } from "../../after-effects-api";
import { num } from "../values";
import type { Build, LayerJob } from "./build-state";

const TYPES: Partial<Record<string, string>> = {
  alphaInv: "ALPHA_INVERTED",
  luma: "LUMA",
  lumaInv: "LUMA_INVERTED",
};

export function matteOf({ layer, data }: LayerJob): Pick<AELayerBase, "matte"> {
  const { src, mode } = layer.matte ?? {};
  const isInComposition = src && src !== layer.id && data.layers.some(({ id }) => id === src);
  return isInComposition ? { matte: { src, type: TYPES[mode ?? ""] ?? "ALPHA" } } : {};
}

interface MatteClip {
  src: Layer;
  start: number;
}

/**
 * Returns the clips that serve as the layer's track matte, each with the time from which it is used. There are
 * several if the matte layer was cut.
 */
function matteClips({ layer, data }: LayerJob, times: readonly number[]): MatteClip[] {
  const found: MatteClip[] = [];
  for (const start of times) {
    const src = Renderer.matteSource(data.comp, data.layers, layer, start);
    if (src && src !== found.at(-1)?.src) found.push({ src, start });
  }
  return found;
}

/**
 * In After Effects a layer can have only one matte. If the matte consists of several clips, the layer is exported as
 * one copy for each of them.
 */
export function finishMattes({ matted }: Build): void {
  for (const { job, record, list } of matted) {
    const all = job.inComp(() => matteClips(job, job.frames()));
    if (!all.length) continue;
    const end = record.start + record.dur;
    const pieces = all.map(({ src, start }, i): AELayer => {
      const from = i ? num(start) : record.start;
      const piece = { ...record, start: from, dur: num((all[i + 1]?.start ?? end) - from) };
      piece.matte = { ...record.matte!, src: src.id };
      if (!i) return piece;
      const srcOffset = record.hasSource ? num(record.srcOffset + from - record.start) : 0;
      return { ...piece, id: `${record.id}_${i + 1}`, srcOffset, baked: 0 };
    });
    list.splice(list.indexOf(record), 1, ...pieces);
  }
}
