/*
 * Puts the implementation into the shared `VideoSpeed` object and offers it as two commands and a
 * section for video and audio clips.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands, sections } from "../../../core/registry";
import { VideoSpeed } from "../clip-speed-api";
import { buildSection, openSpeedDialog } from "./controls";
import { canChangeDirection, edits } from "./edits";

// `edits.apply` calls `setSpeed` and `setReverse` through `VideoSpeed`, so the object must be
// filled before the first use.
Object.assign(VideoSpeed, edits);

/**
 * Clips with `data.freeze` set are left out, even if their type is video or audio.
 */
function isMediaClip(layer: Layer): boolean {
  const kind = App.layerType(layer)?.mediaKind;
  return (kind === "video" || kind === "audio") && !layer.data.freeze;
}
const selectedClips = () => App.getSelectedLayers().filter(isMediaClip);
const turnableClips = () => selectedClips().filter(canChangeDirection);

commands.add({
  id: "layer.speed",
  menu: ["layer", 23.7],
  layerMenu: ["cut", 70],
  label: "Tốc độ clip (tua nhanh / chậm)...",
  shortcut: "Ctrl+R",
  category: "Lớp",
  contexts: ["layer"],
  enabled: () => selectedClips().length > 0,
  explains: true,
  run: () => openSpeedDialog(selectedClips()),
});
commands.add({
  id: "layer.reverse",
  menu: ["layer", 23.8],
  layerMenu: ["cut", 60],
  label: "Phát ngược clip video (đảo chiều thời gian)",
  category: "Lớp",
  contexts: ["layer"],
  enabled: () => turnableClips().length > 0,
  checked: () => Boolean(App.getSelectedLayer()?.reverse),
  run() {
    const clips = turnableClips();
    // `null` leaves the speed alone. The first clip decides for all: if it runs forwards and the
    // second is reversed, both end up reversed.
    VideoSpeed.apply(clips, null, !clips[0]?.reverse);
  },
});
sections.add({
  id: "speed",
  title: "Tốc độ & chiều phát",
  order: 15,
  appliesTo: isMediaClip,
  build: buildSection,
});
