import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { runsFilm } from "../../model/layer";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { VideoReverse, type VideoReverseApi } from "./api";

/** Edits come in quick succession; the clips are looked at when they pause. */
const REST = 300;
const TELL_EVERY = 25;

const reversedClips = (): Layer[] => Project.allLayers().filter((layer) => runsFilm(layer) && layer.reverse);

const toDo = (): boolean => reversedClips().some((layer) => !VideoReverse.ready(layer));

function tellProgress(): (fraction: number) => void {
  let told = 0;
  return (fraction) => {
    const percent = Math.round(fraction * 100);
    if (percent === told || (percent < told + TELL_EVERY && percent !== 100)) return;
    told = percent;
    UI.toast(`Chuẩn bị video phát ngược... ${percent}%`);
  };
}

let preparing = false;
let changed = false;

/** One preparation at a time; what changed meanwhile is looked at afterwards. */
async function prepareChanged(): Promise<void> {
  changed = preparing;
  if (preparing || !toDo()) return;
  preparing = true;
  await VideoReverse.prepareAll(tellProgress()).catch((error) => console.error("[Phát ngược]", error));
  preparing = false;
  if (changed) prepareChanged();
}

App.on("project:changed", util.debounce(prepareChanged, REST));

export const preparation = {
  async prepareAll(onProgress) {
    const ids = reversedClips().map((layer) => layer.id);
    for (const [done, id] of ids.entries()) {
      const tell = (fraction: number) => onProgress?.((done + fraction) / ids.length);
      // An undo or another project may have come since.
      const layer = App.findLayer(id);
      if (layer?.reverse) await VideoReverse.build(layer, tell);
    }
    return ids.length;
  },
} satisfies Partial<VideoReverseApi>;
