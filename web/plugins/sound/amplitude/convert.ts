/*
 * Turns the sound of an audio or video layer into amplitude layers that store its loudness. The
 * file is measured first, which takes time, and the project is changed only afterwards, in one
 * edit at the destination noted before the wait. A sound that was cut gives one new layer for each
 * piece, and these are marked as pieces of each other. Failures are thrown as errors with a
 * message for the user.
 */
import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { MediaSound, type NoSound, type SoundLevels } from "../../../engine/sound/api";
import { LevelGatherer } from "../../../engine/sound/levels";
import { hasSound } from "../../../model/layer";
import { currentDestination } from "../../../model/moment";
import { markPieces, piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { growthOf } from "../../../model/project/cut-comps";
import { Amplitude, type AmplitudeApi } from "../amplitude-api";
import type { AmplitudeData } from "./data";
import { measure } from "./measure";

export const mediaOf = (layer: Layer): MediaItem | undefined => Media.get(layer.data.mediaId);

/** Whether the layer has a sound that can be measured. */
export const hasMeasurableSound = (layer: Layer): boolean => hasSound(layer) && Boolean(layer.data.mediaId);

/** Measures the loudness of a sound file that isn't a media item of the project. */
async function levelsOf(file: Blob, fps: number): Promise<SoundLevels | NoSound> {
  const url = URL.createObjectURL(file);
  const gatherer = new LevelGatherer(fps);
  try {
    // `add` is handed over without its object, so it must not depend on how it is called.
    const found = await MediaSound.read({ url } as MediaItem, gatherer.add);
    // A file without sound gives the same marker as `MediaSound.levels` can, so `analyzeFile`
    // needs one check for both ways.
    return found ? gatherer.result() : { none: true };
  } finally {
    // The browser keeps the file's data reachable through the URL until it is revoked, so this has
    // to happen after a failed read too.
    URL.revokeObjectURL(url);
  }
}

function addAmplitudeLayer(source: Layer, data: AmplitudeData): Layer {
  // The source may have been deleted during the measurement. Then there is no row to go above, and
  // the layer is put at index 0.
  const place = App.getLayer(source.id) ? { aboveRow: source.row } : { index: 0 };
  const layer = Project.addLayer("amplitude", {
    ...place,
    name: `Biên độ: ${source.name}`,
    data: { ...data },
  });
  // The levels cover the whole file, so the same start, length and offset keep them aligned with
  // the sound.
  const { start, dur, srcOffset } = source;
  return Object.assign(layer, { start, dur, srcOffset, ...growthOf(source) });
}

/**
 * Adds a layer that stores the loudness of `source`. If the sound was cut, adds one layer for each piece. Returns the
 * first new layer.
 */
function addForAllPieces(source: Layer, data: AmplitudeData): Layer {
  const pieces = App.getLayer(source.id) ? piecesOf(source) : [source];
  const [first, ...later] = pieces.map((piece) => addAmplitudeLayer(piece, data));
  for (const layer of later) {
    // The pieces share a row and are linked, so that a follower of the first one's id also finds
    // the later ones.
    layer.row = first!.row;
    markPieces(first!, layer);
  }
  App.setSelection([first!.id]);
  return first!;
}

export const converting = {
  async analyzeFile(file, options = {}) {
    // A frame rate of 0 counts as not given, here and in the composition.
    const fps = options.fps || App.project.comp.fps || 30;
    // The comparison is by object identity: another `File` with the same content is measured by
    // `levelsOf`.
    const item = Media.list().find((one) => one.file === file);
    const levels = await (item ? MediaSound.levels(item, fps) : levelsOf(file, fps));
    if ("none" in levels) throw new Error("lỗi giải mã (tệp có thể không có âm thanh)");
    return measure(levels, options);
  },

  async convert(given, options) {
    const item = hasMeasurableSound(given) ? mediaOf(given) : undefined;
    if (!item) throw new Error("Hãy chọn lớp âm thanh hoặc video");
    if (!item.file) throw new Error("Thiếu tệp media - hãy nhập lại");
    // This has to be read before the wait, since the user may open another composition or project
    // meanwhile.
    const destination = currentDestination();
    const measured = await Amplitude.analyzeFile(item.file, options);
    if (!destination.exists()) throw new Error("dự án đã được thay bằng dự án khác");
    return destination.edit("Chuyển âm thanh thành biên độ", () => {
      // While the sound was measured, the layer may have been edited, and undo may have replaced it.
      const source = App.getLayer(given.id) ?? given;
      const { channel = "both", smooth = 80, gain } = options;
      const origin = { srcName: source.name, srcId: source.id, mediaId: item.id };
      return addForAllPieces(source, { ...measured, channel, smooth, gain: gain || 1, ...origin });
    })!;
  },
} satisfies Partial<AmplitudeApi>;
