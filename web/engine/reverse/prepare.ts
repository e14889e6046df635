import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { runsFilm } from "../../model/layer";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { VideoReverse, type VideoReverseApi } from "./api";

/**
 * Reversed clips are played from captured frames. Missing frames are captured this many milliseconds after the last
 * edit.
 */
const CHECK_DELAY_MS = 300;
const PROGRESS_STEP_PERCENT = 25;

const reversedClips = (): Layer[] => Project.allLayers().filter((layer) => runsFilm(layer) && layer.reverse);

const mustCapture = (): boolean => reversedClips().some((layer) => !VideoReverse.ready(layer));

function progressReporter(): (fraction: number) => void {
  let told = 0;
  return (fraction) => {
    const percent = Math.round(fraction * 100);
    if (percent === told || (percent < told + PROGRESS_STEP_PERCENT && percent !== 100)) return;
    told = percent;
    UI.toast(`Chuẩn bị video phát ngược... ${percent}%`);
  };
}

let isCapturing = false;
let mustCheckAgain = false;

/**
 * Captures the frames that reversed clips need for playback and that aren't captured yet. Only one capture runs at a
 * time. If the project changes meanwhile, the clips are checked again afterwards.
 */
async function prepareChanged(): Promise<void> {
  mustCheckAgain = isCapturing;
  if (isCapturing || !mustCapture()) return;
  isCapturing = true;
  await VideoReverse.prepareAll(progressReporter()).catch((error) => console.error("[Phát ngược]", error));
  isCapturing = false;
  if (mustCheckAgain) prepareChanged();
}

for (const event of ["project:changed", "graphics:restored"] as const)
  App.on(event, util.debounce(prepareChanged, CHECK_DELAY_MS));

export const preparation = {
  async prepareAll(onProgress) {
    const ids = reversedClips().map((layer) => layer.id);
    for (const [done, id] of ids.entries()) {
      const tell = (fraction: number) => onProgress?.((done + fraction) / ids.length);
      // An undo or another project may have replaced the layer meanwhile.
      const layer = App.findLayer(id);
      if (layer?.reverse) await VideoReverse.build(layer, tell);
    }
    return ids.length;
  },
} satisfies Partial<VideoReverseApi>;
