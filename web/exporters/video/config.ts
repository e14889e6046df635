/*
 * Finds settings for encoding a film that the browser confirms it can handle. `config` rounds the
 * size, searches a video codec and then, if sound is needed, an audio encoder, with uncompressed
 * sound as the last resort; it returns null when the film can't be encoded this way. Each search
 * asks the browser one candidate at a time, in order of preference, and takes the first that is
 * accepted. The switches on `VideoExportWC` are read during each search, so changing them affects
 * the next call. Importing this module installs the functions on `App` and `VideoExportWC`.
 */
import { App } from "../../core/app";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { type EncoderConfig, ExportSound, VideoExportWC, type VideoExportWCApi } from "./api";
import { SOUND_CODECS } from "./sound-codecs";

/** Maximum number of pixels for the normal H.264 level. */
const FULL_HD_PIXELS = 1920 * 1080;
/**
 * The order is the preference, because `videoConfig` takes the first codec that is accepted.
 */
const CODECS = ["avc1.640028", "avc1.4d0028", "avc1.42001f", "avc1.42002a"];
const LARGE_CODECS = ["avc1.640033", "avc1.4d0033", "avc1.420033"];
const PCM_RATE = 48_000;
const AAC_RATES = [48_000, 44_100];
const OPUS: AudioEncoderConfig = {
  codec: SOUND_CODECS.opus.id,
  numberOfChannels: 2,
  sampleRate: 48_000,
  bitrate: 160_000,
};

/** Bits per pixel and frame for each quality. */
const QUALITY: Record<string, number> = { low: 0.05, medium: 0.1, high: 0.16, veryhigh: 0.3 };

// A positive `bitrate` is in megabits a second and overrides the quality; 0, a missing value or
// text that isn't a number falls through to the estimate from the picture size. Frame rates above
// 60 count as 60: 1920 × 1080 at 120 fps with "medium" gives 1920 × 1080 × 60 × 0.1 = 12,441,600.
App.VideoExportBitrate = ({ bitrate, quality }, { width, height, fps }) => {
  const own = Number(bitrate);
  if (own > 0) return Math.round(util.clamp(own, 1, 80) * 1e6);
  const pixels = (width || 1920) * (height || 1080) * Math.min(60, fps || 30);
  return Math.round(util.clamp(pixels * (QUALITY[String(quality)] ?? QUALITY.high), 1.5e6, 80e6));
};

/** Rounds to an even number, because encoders accept only even sizes. */
const even = (size: number): number => {
  // `|| 0` turns NaN into 0, which then becomes the minimum of 2. Odd sizes grow by one, such as
  // 1081 to 1082, so no picture row is lost.
  const whole = Math.max(2, Math.round(size) || 0);
  return whole + (whole % 2);
};

/**
 * Takes a function instead of a promise, so that an exception thrown by the call itself also
 * counts as a refusal.
 */
const accepted = async (query: () => Promise<{ supported?: boolean }>): Promise<boolean> => {
  try {
    return (await query()).supported === true;
  } catch {
    return false;
  }
};

const processors = (): HardwareAcceleration[] => {
  // This comes first because it must win over `noHw`: "no-preference" would still let the browser
  // choose the graphics card.
  if (VideoExportWC.cardFails) return ["prefer-software"];
  return VideoExportWC.noHw ? ["no-preference"] : ["prefer-hardware", "no-preference"];
};

async function videoConfig(settings: Omit<VideoEncoderConfig, "codec">): Promise<VideoEncoderConfig | null> {
  // Compares the area and not the sides, so an upright film of 1080 × 1920 still gets the normal
  // codecs.
  const codecs = settings.width * settings.height > FULL_HD_PIXELS ? LARGE_CODECS : CODECS;
  for (const codec of codecs) {
    for (const hardwareAcceleration of processors()) {
      const config = { ...settings, codec, hardwareAcceleration };
      // Returns the very object that was asked about, including the acceleration, so the encoder
      // is configured with what the browser confirmed.
      if (await accepted(() => VideoEncoder.isConfigSupported(config))) return config;
    }
  }
  return null;
}

/** Whether this is a browser on Apple devices, which play AAC but not Opus. */
export function isAppleBrowser(): boolean {
  const { userAgent, vendor } = navigator;
  // Chrome and Edge also write "Safari/" into their user agent, so they must be ruled out by name.
  const other = /Chrome|Chromium|Edg\//.test(userAgent);
  return Media._isIOS() || (userAgent.includes("Safari/") && !other && vendor.includes("Apple"));
}

async function audioConfig(preferredRate: number): Promise<AudioEncoderConfig | null> {
  // The set drops duplicates and keeps the order: 44,100 gives 44,100 and 48,000. A preferred rate
  // that isn't in `AAC_RATES`, such as 96,000, is dropped, so the set is never empty and
  // `[...rates][0]` below exists.
  const rates = new Set([preferredRate, ...AAC_RATES].filter((rate) => AAC_RATES.includes(rate)));
  for (const sampleRate of rates) {
    const plain = { codec: SOUND_CODECS.aac.id, numberOfChannels: 2, bitrate: 192_000, sampleRate };
    for (const config of [{ ...plain, aac: { format: "aac" as const } }, plain]) {
      if (await accepted(() => AudioEncoder.isConfigSupported(config))) return config;
    }
  }
  const own = {
    codec: SOUND_CODECS.aac.id,
    numberOfChannels: 2,
    bitrate: 192_000,
    sampleRate: [...rates][0],
  };
  // Asked only after the browser's own encoder refused AAC at both rates, and still before Opus.
  if (await accepted(() => ExportSound.ownAac(own))) return own;
  if (isAppleBrowser() || VideoExportWC.noOpus) return null;
  return (await accepted(() => AudioEncoder.isConfigSupported(OPUS))) ? OPUS : null;
}

/**
 * Returns the settings for the film's sound: those of an audio encoder, or uncompressed sound if no encoder is
 * suitable.
 */
async function soundConfig(
  preferredRate: number,
): Promise<Pick<EncoderConfig, "audio" | "pcm" | "sampleRate" | "reason">> {
  // The rate is fixed here, whatever rate was preferred, so callers must mix the sound at the
  // returned `sampleRate`.
  const pcm = (reason: string) => ({ audio: null, pcm: true as const, sampleRate: PCM_RATE, reason });
  if (VideoExportWC.forcePcm) return pcm("thử nghiệm");
  if (!("AudioEncoder" in globalThis && "AudioData" in globalThis)) {
    return pcm("trình duyệt không có bộ mã hóa tiếng (AudioEncoder)");
  }
  const audio = await audioConfig(preferredRate);
  return audio ? { audio } : pcm("trình duyệt không mã hóa được AAC");
}

const members: VideoExportWCApi = {
  disabled: false,
  noHw: false,
  noOpus: false,
  forcePcm: false,
  noDecode: false,
  noVerify: false,
  forceVerifyFail: false,
  verifyWindow: null,
  cardFails: false,

  basic: () =>
    "VideoEncoder" in globalThis && "VideoFrame" in globalThis && globalThis.isSecureContext !== false,

  async config(width, height, framerate, bitrate, needAudio, preferredRate = PCM_RATE) {
    if (!VideoExportWC.basic()) return null;
    const size = { W: even(width), H: even(height) };
    const video = await videoConfig({
      width: size.W,
      height: size.H,
      bitrate,
      framerate,
      latencyMode: "quality",
      avc: { format: "avc" },
    });
    if (!video) return null;
    // Leaves `pcm` unset, which distinguishes a film without sound from one with uncompressed
    // sound, where `audio` is null too.
    if (!needAudio) return { video, audio: null, ...size };
    // Gives up the whole film instead of returning settings that would leave it silent.
    if (!("OfflineAudioContext" in globalThis)) return null;
    return { video, ...(await soundConfig(preferredRate)), ...size };
  },
};

// Copies into the existing object instead of replacing it, so modules that already imported
// `VideoExportWC` see these members.
Object.assign(VideoExportWC, members);
