/*
 * Chooses a format that `MediaRecorder` can write, and tells MP4 from WebM by the MIME type.
 */
import { UI } from "../../../ui/api";
import { type RecordApi, Recorder } from "../screen-api";

const MP4 = [
  'codecs="avc1.42E01E,mp4a.40.2"',
  "codecs=avc1.42E01E,mp4a.40.2",
  'codecs="avc1.4D401E,mp4a.40.2"',
  "codecs=avc1.4D401E,mp4a.40.2",
  "codecs=avc1.42E01E",
  "codecs=avc1.4D401E",
].map((codecs) => `video/mp4;${codecs}`);

const WEBM = [
  "video/webm;codecs=vp9,opus",
  "video/webm;codecs=vp8,opus",
  "video/webm;codecs=vp9",
  "video/webm;codecs=vp8",
  "video/webm",
];

function accepted(type: string): boolean {
  try {
    return MediaRecorder.isTypeSupported(type);
  } catch {
    return false;
  }
}

/** Chooses and describes the file formats of recordings. */
export const types = {
  // Takes the first accepted type. Any preference except "webm" tries MP4 first, and the other
  // format stays as the fallback. An empty result means that no listed type can be recorded.
  pickMime(preference) {
    if (typeof globalThis.MediaRecorder?.isTypeSupported !== "function") return "";
    const all = preference === "webm" ? [...WEBM, ...MP4] : [...MP4, ...WEBM];
    return all.find(accepted) ?? "";
  },

  // Codec names count too, so "video/x-matroska;codecs=avc1" gives "mp4". Whatever doesn't match
  // counts as WebM.
  extOf: (mime) => (/mp4|m4v|mpeg-4|avc1/i.test(mime) ? "mp4" : "webm"),
  isMp4Mime: (mime) => Recorder.extOf(mime) === "mp4",

  warnIfWebm(mime) {
    if (Recorder.isMp4Mime(mime)) return false;
    const text =
      "Máy này không ghi MP4 (H.264) trực tiếp — sẽ lưu và nhập bản WebM. Không cần ffmpeg trên máy.";
    UI.toast(text, "warn");
    return true;
  },
} satisfies Partial<RecordApi>;
