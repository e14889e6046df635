import { hasCard } from "../gpu";
import { limited } from "../time-limit";
import { VideoDecodeSource, type VideoDecodeSourceApi } from "./api";
import { decoderConfig } from "./config";
import { fileAt, openInput } from "./input";
import { Source } from "./source";

const OPEN_TIMEOUT_MS = 20_000;
async function hardwareFor(config: VideoDecoderConfig): Promise<boolean> {
  const { supported } = await VideoDecoder.isConfigSupported({
    ...config,
    hardwareAcceleration: "prefer-hardware",
  });
  return Boolean(supported);
}

async function openSource(url: string): Promise<Source | null> {
  const input = await openInput(await fileAt(url));
  try {
    const track = await input.getPrimaryVideoTrack();
    const config = track && (await decoderConfig(track, hasCard()));
    if (config && (await track.canDecode())) {
      // Mediabunny, the library that reads the file, asks `track` for the configuration when it creates a decoder.
      // Return `config`, in which the colours are corrected.
      track.getDecoderConfig = async () => config;
      return await Source.open(input, track, config.codec, await hardwareFor(config));
    }
  } catch (error) {
    input.dispose();
    throw error;
  }
  input.dispose();
  return null;
}

export const opening = {
  disabled: false,

  supported: () =>
    !VideoDecodeSource.disabled && "VideoDecoder" in globalThis && "EncodedVideoChunk" in globalThis,

  async open(url) {
    if (!url || !VideoDecodeSource.supported()) return null;
    const source = openSource(url);
    try {
      return await limited(source, OPEN_TIMEOUT_MS, "mở bộ giải mã video quá giờ");
    } catch (error) {
      console.warn("[Giải mã tuần tự] bỏ qua:", error);
      // A source that opens after the time limit is closed here, since nobody else knows it.
      source.then((late) => late?.close()).catch(() => {});
      return null;
    }
  },
} satisfies Partial<VideoDecodeSourceApi>;
