import { layerTypes } from "../core/registry";
import { openSound } from "../engine/indexed-sound";
import { Media } from "../engine/media/api";
import { watchFile } from "../engine/media/damage";
import { importedItem } from "./source";

layerTypes.add({
  id: "audio",
  label: "Âm thanh",
  icon: "music",
  color: "#223E54",
  mediaKind: "audio",
  hasAudio: true,
  paints: "nothing",

  create(layer, options) {
    const item = importedItem(options);
    layer.name = item.name;
    layer.data = { mediaId: item.id };
    layer.dur = item.duration || 5;
  },

  init(layer) {
    const item = Media.get(layer.data.mediaId);
    if (!item?.url) return;
    const audio = new Audio();
    audio.preload = "auto";
    watchFile(audio);
    openSound(audio, item.url);
    layer.rt.audio = audio;
  },

  getSize: () => ({ w: 0, h: 0 }),
  mediaEl: (layer) => layer.rt.audio ?? null,
  mediaDuration: (layer) => Media.get(layer.data.mediaId)?.duration || 0,
});
