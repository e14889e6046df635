import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { hasSound, runsFilm } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { growthOf } from "../../../model/project/cut-comps";
import { UI } from "../../../ui/api";

export function isVideoMedia(item: MediaItem | null | undefined): item is MediaItem {
  return !!item?.id && item.kind === "video" && !item.missing;
}

export function isVideoClip(layer: Layer): boolean {
  return runsFilm(layer) && isVideoMedia(Media.get(layer.data.mediaId));
}

export const SILENT_NOTE = "Video này không có tiếng.";
const REVERSED_NOTE = "Âm thanh phát ngược không có tiếng. Bỏ “Phát ngược” của lớp âm thanh để nghe.";

const audioName = (name?: string) => `${name || "Video"} (âm thanh)`;

/** Adds the clip's sound as a separate layer above it, and mutes the clip. Call this inside an edit. */
export function extractFromLayer(layer: Layer): Layer | null {
  if (!(isVideoClip(layer) && hasSound(layer))) return null;
  const sound = Project.addLayer("audio", {
    mediaId: layer.data.mediaId,
    start: layer.start,
    dur: layer.dur,
    name: audioName(layer.name || Media.get(layer.data.mediaId)?.name),
    aboveRow: layer.row,
  });
  sound.srcOffset = layer.srcOffset || 0;
  if (layer.speed && layer.speed !== 1) sound.speed = layer.speed;
  if (layer.reverse) sound.reverse = true;
  if (layer.fadeIn) sound.fadeIn = layer.fadeIn;
  if (layer.fadeOut) sound.fadeOut = layer.fadeOut;
  Object.assign(sound, growthOf(layer));
  layer.muted = true;
  return sound;
}

/** Adds the sound of a video file as a new layer. Call this inside an edit. */
export function extractFromMedia(
  item: MediaItem | null | undefined,
  options: { start?: number } = {},
): Layer | null {
  if (!isVideoMedia(item) || item.audioTrack === false) return null;
  const start = options.start ?? App.state.time ?? 0;
  const sound = Project.addLayer("audio", { mediaId: item.id, start, name: audioName(item.name) });
  // Skip the part of the sound before the video's first picture, as a video clip does.
  sound.srcOffset = item.begin ?? 0;
  sound.dur -= sound.srcOffset;
  return Project.snapLayerTiming(sound);
}

export function extractSelected(): Layer[] {
  const clips = App.getSelectedLayers().filter(isVideoClip);
  if (!clips.length) {
    UI.toast("Chọn một clip video để tách âm thanh.", "warn");
    return [];
  }
  if (!clips.some(hasSound)) {
    UI.toast(SILENT_NOTE, "warn");
    return [];
  }
  const made = App.edit("Tách âm thanh", () => clips.map(extractFromLayer).filter((layer) => layer !== null));
  const count = made.length > 1 ? ` (${made.length} lớp)` : "";
  UI.toast(`Đã tách âm thanh${count} — clip video đã tắt tiếng.`);
  if (made.some(({ reverse }) => reverse)) UI.toast(REVERSED_NOTE, "warn");
  return made;
}
