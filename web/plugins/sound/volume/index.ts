import { App } from "../../../core/app";
import { Media } from "../../../engine/media/api";
import { Engine, type VolumeApi } from "../../../engine/playback/api";
import { waveformKey } from "../../../engine/sound/looks";
import { barDecorators, scheduleTimelines } from "../../../panels/timeline/api";
import { Volume } from "../volume-api";
import { colors } from "./colors";
import { gain } from "./gain";
import { wave } from "./wave";

const members: VolumeApi = { ...gain, ...colors, ...wave };
Object.assign(Volume, members);

barDecorators.add({
  id: "volume",
  order: 20,
  shows(layer, part) {
    if (!Volume.hasAudio(layer)) return "";
    return Object.values(part).join() + waveformKey(layer, Media.get(layer.data.mediaId));
  },
  decorate: (bar, layer, pps, part) => Volume.decorateBar(bar, layer, pps, part),
});

/** Redraw the timelines when waveform data have been read. */
App.on("wavex:peaks", scheduleTimelines);

let isUpdatePending = false;

/** Apply changes of the project to the sound that is playing. Several changes in a row are applied together. */
App.on("project:changed", () => {
  if (isUpdatePending) return;
  isUpdatePending = true;
  setTimeout(() => {
    isUpdatePending = false;
    Engine.syncMedia(Engine.playing);
    Engine.scheduleGains();
  });
});
