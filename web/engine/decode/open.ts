import { limited } from "../time-limit";
import { VideoDecodeSource, type VideoDecodeSourceApi } from "./api";
import { fileAt, movieOf } from "./movie";
import { Source } from "./source";

const OPEN_LIMIT = 20_000;
/** Media elements take this for small pictures that do not name their colours, decoders take that of large ones. */
const SMALL = 720;
const SMALL_COLOURS: VideoColorSpaceInit = {
  matrix: "smpte170m",
  primaries: "smpte170m",
  transfer: "smpte170m",
  fullRange: false,
};

async function acceptedConfig(wanted: VideoDecoderConfig): Promise<VideoDecoderConfig | null> {
  for (const hardwareAcceleration of ["prefer-hardware", "no-preference"] as const) {
    const config = { ...wanted, hardwareAcceleration };
    if ((await VideoDecoder.isConfigSupported(config)).supported) return config;
  }
  return null;
}

async function openSource(url: string): Promise<Source | null> {
  const file = await fileAt(url);
  const movie = await movieOf(file);
  const track = movie && VideoDecodeSource.parse(movie, "vide");
  if (!track || "err" in track || !track.samples.length) return null;
  const { codec, description, height } = track;
  const colorSpace = height < SMALL ? SMALL_COLOURS : undefined;
  const config = await acceptedConfig({ codec, description, colorSpace, optimizeForLatency: false });
  return config && new Source(file, track, config);
}

export const opening = {
  disabled: false,

  supported: () =>
    !VideoDecodeSource.disabled && "VideoDecoder" in globalThis && "EncodedVideoChunk" in globalThis,

  async open(url) {
    if (!url || !VideoDecodeSource.supported()) return null;
    const source = openSource(url);
    try {
      return await limited(source, OPEN_LIMIT, "mở bộ giải mã video quá giờ");
    } catch (error) {
      console.warn("[Giải mã tuần tự] bỏ qua:", error);
      // Nobody else could close one that comes too late.
      source.then((late) => late?.close()).catch(() => {});
      return null;
    }
  },
} satisfies Partial<VideoDecodeSourceApi>;
