import { UI } from "../../ui/api";
import "../../model";
import "../../engine";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { VideoDecodeSource } from "../../engine/decode/api";
import { FrameStep } from "../../engine/frame-step/api";
import { Media } from "../../engine/media/api";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import ".";

const RATE = 48_000;
const toast = vi.fn();
Object.assign(UI, { toast });
for (const id of ["audio", "video"] as const) App.registerLayerType({ id, mediaKind: id, hasAudio: true });
App.registerLayerType({ id: "comp", hostsComp: true, hasAudio: true });

/** Noise in which every sample is different, so that each part of the file can be recognised in the mix. */
const noise = Float32Array.from({ length: 4 * RATE }, (_, i) => Math.sin(i * i * 0.001) / 2);
const buffer = new AudioBuffer({ length: noise.length, sampleRate: RATE });
buffer.copyToChannel(noise, 0);

function medium(id: string, file: Blob = new Blob([Media._wav(buffer)])): void {
  Media.items.set(id, {
    id,
    name: `${id}.wav`,
    kind: "audio",
    file,
    url: URL.createObjectURL(file),
  } as never);
}

let count = 0;
const clip = (fields: Partial<Layer> = {}): Layer =>
  Object.assign(
    newLayer(`L${++count}`, "audio", "Tiếng", [0, 0]),
    { data: { mediaId: "noise" }, dur: 2 },
    fields,
  );
const nested = (compId: string, fields: Partial<Layer> = {}): Layer =>
  clip({ type: "comp", data: { compId }, ...fields });

/** Opens the compositions C1, C2 and so on. C1 is the open one. */
function open(...layers: Layer[][]): void {
  const comp = (i: number) => ({ ...defaultComp(), id: `C${i + 1}`, duration: 4 });
  App.project.replace(
    layers.map((list, i) => ({ comp: comp(i), layers: list })),
    "C1",
  );
}

const progress = vi.fn();
const mix = (signal?: AbortSignal) => FrameStep.mixAudio(RATE, 4, progress, { signal });

beforeEach(() => {
  vi.restoreAllMocks();
  toast.mockClear();
  Media.items.clear();
  medium("noise");
});

/** Returns the largest difference between the mix from second `at` on and the file from second `from` on. */
function difference(film: AudioBuffer, at: number, from: number, seconds: number, gain = 1): number {
  const samples = film.getChannelData(1);
  const [first, source] = [Math.round(at * RATE), Math.round(from * RATE)];
  let worst = 0;
  for (let i = 0; i < Math.round(seconds * RATE); i++) {
    worst = Math.max(worst, Math.abs(samples[first + i] - noise[source + i] * gain));
  }
  return worst;
}
const MAX_ROUNDING_ERROR = 0.0001;

describe("every sample is where its clip puts it", () => {
  it("across cuts, from source offsets, and not before the file begins", async () => {
    const third = 1 / 3;
    open([
      clip({ start: 0, dur: third, srcOffset: 0.7 }),
      clip({ start: third, dur: 1 - third, srcOffset: 0.7 + third }),
      clip({ start: 2, dur: 2, srcOffset: -0.5 }),
    ]);
    const { buffer: film, sources, peak } = await mix();
    expect(sources).toBe(3);
    expect(peak).toBeCloseTo(0.5, 2);
    expect(difference(film!, 0, 0.7, 1)).toBeLessThan(MAX_ROUNDING_ERROR);
    expect(difference(film!, 2.5, 0, 1.5)).toBeLessThan(MAX_ROUNDING_ERROR);
    expect(FrameStep.peakRange(film, 1.001, 2.499)).toBe(0);
  });

  it("in compositions inside compositions, within all their bounds and at all their volumes", async () => {
    open(
      [nested("C2", { start: 1, dur: 2, srcOffset: 0.5, volume: 50 })],
      [nested("C3", { start: 0.25, dur: 1.5, volume: 80 })],
      [clip({ start: 0.5, dur: 3 })],
    );
    const { buffer: film } = await mix();
    // The innermost clip begins at 1 − 0.5 + 0.25 + 0.5 = 1.25 s. The clip around it ends at 2.25 s.
    expect(difference(film!, 1.25, 0, 1, 0.4)).toBeLessThan(MAX_ROUNDING_ERROR);
    expect(FrameStep.peakRange(film, 0, 1.249) + FrameStep.peakRange(film, 2.251, 4)).toBe(0);
  });
});

it("gains run with fades and keyframes as in the viewer", async () => {
  const source = clip({ dur: 4, fadeIn: 1, fadeOut: 1.5, volume: 60 });
  open([source]);
  const { buffer: film } = await mix();
  const [heard] = FrameStep.audioSources(4);
  for (const t of [0.1, 0.5, 0.995, 2, 3, 3.9]) {
    expect(difference(film!, t, t, 0.001, FrameStep.gainAt(heard, t))).toBeLessThan(0.002);
  }
  expect(FrameStep.gainAt(heard, 2)).toBeCloseTo(0.6);
});

describe("silent are", () => {
  const deep = Array.from({ length: 7 }, (_, i) => [nested(`C${i + 2}`)]);
  it.each<[string, () => Layer[][]]>([
    ["muted clips", () => [[clip({ muted: true })]]],
    ["reversed clips", () => [[clip({ reverse: true })]]],
    ["still pictures", () => [[clip({ type: "video", data: { mediaId: "noise", freeze: true } })]]],
    ["muted compositions", () => [[nested("C2", { muted: true })], [clip()]]],
    ["reversed compositions", () => [[nested("C2", { reverse: true })], [clip()]]],
    ["compositions deeper than six levels", () => [...deep, [clip()]]],
    ["clips after the end", () => [[clip({ start: 4 })]]],
    ["clips beyond their file", () => [[clip({ srcOffset: 5 })]]],
  ])("%s", async (_, layers) => {
    open(...layers());
    const { buffer: film, fails } = await mix();
    expect([FrameStep.peak(film, 1), fails]).toEqual([0, []]);
  });

  it("the sixth level still sounds", async () => {
    open(...deep.slice(1).map((_, i) => deep[i]), [clip()]);
    expect((await mix()).peak).toBeGreaterThan(0.4);
  });
});

describe("files", () => {
  const twice = () => open([clip(), clip({ start: 2 })]);
  const broken = () => medium("noise", new Blob(["nothing"]));

  it("are decoded once; an unreadable one is named once", async () => {
    const decode = vi.spyOn(FrameStep, "decode");
    twice();
    await mix();
    expect(decode).toHaveBeenCalledTimes(1);
    broken();
    expect(await mix()).toMatchObject({ fails: ["noise.wav"], sources: 2, peak: 0 });
    expect(decode).toHaveBeenCalledTimes(2);
  });

  it("get a second chance with the other decoder", async () => {
    broken();
    vi.spyOn(VideoDecodeSource, "decodeAudio").mockResolvedValue({ buffer });
    twice();
    const { buffer: film, viaWebCodecs } = await mix();
    expect(viaWebCodecs).toEqual(["noise.wav"]);
    expect(difference(film!, 2, 0, 2)).toBeLessThan(MAX_ROUNDING_ERROR);
  });

  it("that are videos without sound are marked, and nothing is said", async () => {
    broken();
    vi.spyOn(VideoDecodeSource, "decodeAudio").mockResolvedValue({ noTrack: true });
    open([clip({ type: "video" })]);
    expect((await mix()).fails).toEqual([]);
    expect(Media.get("noise")?.audioTrack).toBe(false);
    expect((await mix()).sources).toBe(0);
  });

  it("that take too long are left out, which is said once", async () => {
    vi.spyOn(FrameStep.TIMEOUT, "decode", "get").mockReturnValue(20);
    vi.spyOn(OfflineAudioContext.prototype, "decodeAudioData").mockReturnValue(new Promise(() => {}));
    vi.spyOn(VideoDecodeSource, "decodeAudio").mockReturnValue(new Promise(() => {}));
    twice();
    expect(await mix()).toMatchObject({ skipped: ['"Tiếng" (tệp noise.wav)'], fails: [], peak: 0 });
    expect(toast.mock.calls).toEqual([
      [
        'Bỏ qua tiếng của lớp "Tiếng" (tệp noise.wav): đọc tiếng quá 0 giây (tệp lỗi hoặc trình duyệt không đọc được) — video vẫn xuất, thiếu phần tiếng này.',
        "warn",
      ],
    ]);
  });
});

it("a cancelled mix ends without a word; one that never ends leaves the film silent", async () => {
  const stop = new AbortController();
  open([clip()]);
  vi.spyOn(OfflineAudioContext.prototype, "decodeAudioData").mockImplementation(() => {
    stop.abort();
    return new Promise(() => {});
  });
  expect(await mix(stop.signal)).toMatchObject({ cancelled: true, buffer: null, sources: 1 });
  expect(toast).not.toHaveBeenCalled();

  vi.restoreAllMocks();
  vi.spyOn(FrameStep.TIMEOUT, "render", "get").mockReturnValue(20);
  vi.spyOn(OfflineAudioContext.prototype, "startRendering").mockReturnValue(new Promise(() => {}));
  expect(await mix()).toMatchObject({ renderTimeout: true, buffer: null });
  expect(toast.mock.calls[0][0]).toBe(
    'Trộn âm thanh quá 0 giây — video xuất KHÔNG có tiếng (thử "Xuất không có tiếng" hoặc kiểm tra tệp tiếng).',
  );
});
