/*
 * Takes the place of a mixed soundtrack when a film has none: its steps do nothing, and `finish`
 * hands back the same blob that it was given. Only the report differs, with a warning if sound was
 * wanted.
 */
import type { AudioFinish, SoundFields, Soundtrack } from "./api";

/**
 * Every report returns this same object, arrays included, so its readers must not change it.
 */
const FIELDS: SoundFields = {
  audioSources: 0,
  audioCodec: null,
  iosAudioOk: true,
  audioMode: "none",
  audioReason: null,
  audioVerify: null,
  audioChunks: 0,
  audioAdts: 0,
  audioDesc: null,
  audioAsc: null,
  audioOutRate: null,
  audioFirstTs: null,
  mixPeak: 0,
  audioFails: [],
  audioSkipped: [],
  audioRenderTimeout: false,
  audioMixed: false,
  audioViaWebCodecs: [],
};

const MUTE = "Video sẽ KHÔNG có tiếng: trình duyệt không hỗ trợ";

/** The sound of a film without sound; `wanted` when there was something to hear. */
export const silence = (wanted: boolean): Soundtrack => ({
  mix: async () => true,
  encode() {},
  flush: async () => {},
  finish: async (blob): Promise<AudioFinish> => ({
    mode: "none",
    reason: null,
    verify: null,
    blob,
    fallback: false,
  }),
  report: () => ({
    fields: FIELDS,
    info: wanted ? "KHÔNG CÓ" : "không có lớp tiếng",
    fileWarnings: [],
    soundWarnings: wanted ? [MUTE] : [],
  }),
  close() {},
});
