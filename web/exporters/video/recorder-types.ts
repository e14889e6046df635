/*
 * Finds out which MP4 and WebM types the browser can record. `pick` takes the first accepted type,
 * so the order of the lists is the order of preference.
 */
import { VideoExportMime, type VideoExportMimeApi } from "./api";

const MP4 = [
  "avc1.640028,mp4a.40.2",
  '"avc1.640028, mp4a.40.2"',
  "avc1.4D401F,mp4a.40.2",
  "avc1.42E01F,mp4a.40.2",
  "avc1.42E01E,mp4a.40.2",
  "avc1,mp4a.40.2",
  '"avc1, mp4a.40.2"',
  "avc3,mp4a.40.2",
  "avc1",
  "avc3",
].map((codecs) => `video/mp4;codecs=${codecs}`);
const MP4_TYPES = [...MP4, "video/mp4"];
const WEBM_TYPES = ["video/webm;codecs=vp9,opus", "video/webm;codecs=vp8,opus", "video/webm"];

function isAccepted(type: string): boolean {
  try {
    // Also throws if the browser has no `MediaRecorder`, and then no type is accepted.
    return MediaRecorder.isTypeSupported(type);
  } catch {
    return false;
  }
}

const members: VideoExportMimeApi = {
  mp4List: () => MP4_TYPES.filter(isAccepted),

  pick(format) {
    const mp4 = MP4_TYPES.find(isAccepted) ?? null;
    const webm = WEBM_TYPES.find(isAccepted) ?? null;
    if (format === "mp4") return mp4;
    if (format === "webm") return webm;
    // Without a given format, MP4 is preferred, and null means that there is no `MediaRecorder`.
    return mp4 ?? webm ?? ("MediaRecorder" in globalThis ? "" : null);
  },
};

Object.assign(VideoExportMime, members);
