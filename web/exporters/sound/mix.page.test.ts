/*
 * Mixes small projects with FrameStep.mixAudio and compares the result, sample by sample, with the
 * file the clips play or with a mix by the browser. A test fills Media.items, opens its
 * compositions and then pulls the pieces of the mix, which are joined to a film of four seconds.
 * The media map and the open project are shared by the tests, so the media are registered afresh
 * before each test. Later tests replace workers, blobs or decoders by spies to provoke failures,
 * delays and cancellation.
 */
import { UI } from "../../ui/api";
import "../../model";
import "../../engine";
import { beforeEach, describe, expect, it, vi } from "vitest";
import silentUrl from "../../../tests/media/silent.mp4?url";
import songUrl from "../../../tests/media/song.mp3?url";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { FrameStep } from "../../engine/frame-step/api";
import { Media } from "../../engine/media/api";
import { MediaSound } from "../../engine/sound/api";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { peakOf } from "./levels";
import ".";

const RATE = 48_000;
Object.assign(UI, { toast() {} });
for (const id of ["audio", "video"] as const) App.registerLayerType({ id, mediaKind: id, hasAudio: true });
App.registerLayerType({ id: "comp", hostsComp: true, hasAudio: true });

/** Noise in which every sample is different, so that each part of the file can be recognised in the mix. */
const noise = Float32Array.from({ length: 4 * RATE }, (_, i) => Math.sin(i * i * 0.001) / 2);
/**
 * One channel is enough, although difference() reads the right channel of the film: the tests thus
 * also require that mono sound reaches both sides.
 */
const buffer = new AudioBuffer({ length: noise.length, sampleRate: RATE });
buffer.copyToChannel(noise, 0);

/**
 * An id that is already registered gets a new item, which is how tests swap the noise for another
 * file.
 */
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
/**
 * The fields replace the defaults as a whole, so a clip that passes `data` must name its media
 * itself.
 */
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
  // The four seconds must match the duration that mix() requests and the length of the noise.
  const comp = (i: number) => ({ ...defaultComp(), id: `C${i + 1}`, duration: 4 });
  App.project.replace(
    layers.map((list, i) => ({ comp: comp(i), layers: list })),
    "C1",
  );
}

/** Mixes the film's sound, joins its pieces, and tells what became known. */
async function mix(signal?: AbortSignal) {
  const made = FrameStep.mixAudio(RATE, 4, () => {}, { signal });
  const film = new AudioBuffer({ length: 4 * RATE, sampleRate: RATE, numberOfChannels: 2 });
  let at = 0;
  // Pulling a piece is what makes it get mixed, so the peak and the notes are complete only after
  // this loop.
  for await (const piece of made.pieces()) {
    for (const [channel, samples] of piece.entries()) film.copyToChannel(samples, channel, at);
    at += piece[0].length;
  }
  made.close();
  return { film, peak: made.peak(), sources: made.sources, ...made.notes };
}

beforeEach(() => {
  // Spies on Worker, Blob and MediaSound would otherwise leak into the next test, as would marks
  // on a media item, such as `audioTrack`.
  vi.restoreAllMocks();
  Media.items.clear();
  medium("noise");
});

/**
 * A step of 1 reads every sample, because the default step of seven could miss a short click in a
 * part that must be silent.
 */
const peakBetween = (film: AudioBuffer, from: number, to: number) =>
  peakOf(
    [film.getChannelData(0), film.getChannelData(1)].map((s) => s.subarray(from * RATE, to * RATE)),
    1,
  );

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
/**
 * A shift by a single sample exceeds this by far: around sample 1000, the phase of the noise
 * advances by about 2 radians per sample.
 */
const MAX_ROUNDING_ERROR = 0.0001;

describe("every sample is where its clip puts it", () => {
  it("across cuts, from source offsets, and not before the file begins", async () => {
    // The first two clips continue each other in the file, so seconds 0 to 1 of the film equal 0.7
    // to 1.7 of the file. The third starts at 2 s, but half a second before its file, so it is
    // heard from 2.5 s on.
    const third = 1 / 3;
    open([
      clip({ start: 0, dur: third, srcOffset: 0.7 }),
      clip({ start: third, dur: 1 - third, srcOffset: 0.7 + third }),
      clip({ start: 2, dur: 2, srcOffset: -0.5 }),
    ]);
    const { film, sources, peak } = await mix();
    expect(sources).toBe(3);
    expect(peak).toBeCloseTo(0.5, 2);
    expect(difference(film, 0, 0.7, 1)).toBeLessThan(MAX_ROUNDING_ERROR);
    expect(difference(film, 2.5, 0, 1.5)).toBeLessThan(MAX_ROUNDING_ERROR);
    expect(peakBetween(film, 1.001, 2.499)).toBe(0);
  });

  it.each([0.5, 1.5])("as if there were no cuts, also at speed %d", async (speed) => {
    open([clip({ speed })]);
    const whole = (await mix()).film.getChannelData(0);
    // The second cut is where the mix begins a new piece.
    const cuts = [0, 1 / 3, 1, 2];
    // A part that starts later must start later in the file too, in proportion to the speed: at
    // speed 1.5, the part from 1 s has the source offset 1.5 s.
    const parts = cuts.slice(1).map((end, i) => {
      const start = cuts[i]!;
      return clip({ speed, start, dur: end - start, srcOffset: start * speed });
    });
    open(parts);
    const cut = (await mix()).film.getChannelData(0);
    // The samples must be identical, without any tolerance; -1 means that no different one was
    // found.
    expect(cut.findIndex((sample, i) => sample !== whole[i])).toBe(-1);
    // What follows a cut may be there twice. It is twice as loud then, as in playback.
    open([...parts, clip({ ...parts[2], id: "again" })]);
    const doubled = (await mix()).film.getChannelData(0);
    // The third part and its copy both begin at 1 s, so their equal samples add up from sample
    // 48,000 on.
    const factor = (i: number) => (i < RATE ? 1 : 2);
    expect(doubled.findIndex((sample, i) => Math.abs(sample - factor(i) * whole[i]!) > 0.00001)).toBe(-1);
  });

  it("in compositions inside compositions, within all their bounds and at all their volumes", async () => {
    open(
      [nested("C2", { start: 1, dur: 2, srcOffset: 0.5, volume: 50 })],
      [nested("C3", { start: 0.25, dur: 1.5, volume: 80 })],
      [clip({ start: 0.5, dur: 3 })],
    );
    // The volumes of both compositions multiply: 0.5 × 0.8 = 0.4 is the gain expected below.
    const { film } = await mix();
    // The innermost clip begins at 1 − 0.5 + 0.25 + 0.5 = 1.25 s. The clip around it ends at 2.25 s.
    expect(difference(film, 1.25, 0, 1, 0.4)).toBeLessThan(MAX_ROUNDING_ERROR);
    expect(peakBetween(film, 0, 1.249) + peakBetween(film, 2.251, 4)).toBe(0);
  });
});

it("gains run with fades and keyframes as in the viewer", async () => {
  const source = clip({ dur: 4, fadeIn: 1, fadeOut: 1.5, volume: 60 });
  open([source]);
  const { film } = await mix();
  const [heard] = FrameStep.audioSources(4);
  for (const t of [0.1, 0.5, 0.995, 2, 3, 3.9]) {
    // One gain is compared with a whole millisecond of sound, during which a fade moves on, hence
    // the larger tolerance.
    expect(difference(film, t, t, 0.001, FrameStep.gainAt(heard, t))).toBeLessThan(0.002);
  }
  // At 2 s, the fade-in is over and the fade-out hasn't begun (it starts at 2.5 s), which leaves
  // the volume of 60 %.
  expect(FrameStep.gainAt(heard, 2)).toBeCloseTo(0.6);
});

describe("silent are", () => {
  // C1 to C7 each contain the next composition, and the clip is added as C8, so it lies seven
  // levels deep.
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
    // The list of failures must stay empty as well, since silence is intended here and not a
    // problem with the file.
    const { film, fails } = await mix();
    expect([peakBetween(film, 0, 4), fails]).toEqual([0, []]);
  });

  it("the sixth level still sounds", async () => {
    // Takes only C1 to C6 from the chain, so the clip becomes C7 and lies exactly six levels deep.
    open(...deep.slice(1).map((_, i) => deep[i]), [clip()]);
    expect((await mix()).peak).toBeGreaterThan(0.4);
  });
});

/** Mixes the open composition in one go, with the browser's own mixer. */
async function mixedByBrowser(): Promise<AudioBuffer> {
  const context = new OfflineAudioContext(2, 4 * RATE, RATE);
  for (const source of FrameStep.audioSources(4)) {
    const { l: layer, off, a, b } = source;
    const sound = await MediaSound.decodeFile(context, Media.get(layer.data.mediaId)!.url!);
    const volume = new GainNode(context);
    const steps = Math.ceil((b - a) * 100);
    // The curve has one value more than it has steps, so value i lies i / 100 s after the start.
    // The last one is taken just before the end, where the source still sounds.
    const gains = Float32Array.from({ length: steps + 1 }, (_, i) =>
      FrameStep.gainAt(source, Math.min(a + i / 100, b - 1e-6)),
    );
    volume.gain.setValueCurveAtTime(gains, a, steps / 100);
    const player = new AudioBufferSourceNode(context, { buffer: sound });
    player.connect(volume).connect(context.destination);
    // The playback rate is left at 1, so this comparison suits only clips at normal speed.
    player.start(a, App.mediaTimeAt(layer, a - off), b - a);
  }
  return context.startRendering();
}

it("is the same in pieces as in one go, from files of any sample rate", async () => {
  const low = new AudioBuffer({ length: 4 * 22_050, sampleRate: 22_050, numberOfChannels: 2 });
  for (const channel of [0, 1]) {
    // The channels get different tones, so that swapped or merged channels would be noticed.
    const tone = Float32Array.from({ length: low.length }, (_, i) => Math.sin(i / (9 + channel)) / 3);
    low.copyToChannel(tone, channel);
  }
  medium("low", new Blob([Media._wav(low)]));
  medium("song", await (await fetch(songUrl)).blob());
  const faded = { fadeIn: 0.5, fadeOut: 1.2 };
  open(
    [
      clip({ data: { mediaId: "low" }, dur: 3.5, ...faded }),
      clip({ data: { mediaId: "song" }, start: 0.25, dur: 3.5, srcOffset: 0.3 }),
      nested("C2", { start: 1, dur: 2.5, volume: 50, fadeIn: 1 }),
    ],
    [clip({ dur: 3, srcOffset: 0.5, ...faded })],
  );
  const [{ film, peak }, expected] = [await mix(), await mixedByBrowser()];
  // Two silent mixes would be equal too, so this makes sure that there is something to compare.
  expect(peak).toBeGreaterThan(0.3);
  for (const channel of [0, 1]) {
    const samples = expected.getChannelData(channel);
    const differences = film.getChannelData(channel).map((sample, i) => Math.abs(sample - samples[i]));
    expect(peakOf([differences], 1)).toBeLessThan(0.001);
  }
});

describe("files", () => {
  const twice = () => open([clip(), clip({ start: 2 })]);
  const broken = () => medium("noise", new Blob(["nothing"]));

  it("are decoded once for all their clips", async () => {
    medium("noise", await (await fetch(songUrl)).blob());
    const orders = vi.spyOn(Worker.prototype, "postMessage");
    open(Array.from({ length: 30 }, (_, i) => clip({ start: i / 10, dur: 1, srcOffset: (i * 7) % 3 })));
    expect((await mix()).viaWebCodecs).toEqual(["noise.wav"]);
    // An order with `next` asks a worker for more decoded sound. Blocks are kept by media id and
    // position, so 30 overlapping clips need far fewer orders than there are clips.
    const decoded = orders.mock.calls.filter(([order]) => "next" in (order as object));
    expect(decoded.length).toBeLessThan(8);
  });

  it("that are unreadable are named once", async () => {
    const decode = vi.spyOn(MediaSound, "decodeFile");
    vi.spyOn(console, "warn").mockReturnValue();
    twice();
    broken();
    expect(await mix()).toMatchObject({ fails: ["noise.wav"], sources: 2, peak: 0 });
    // After the failed attempt to decode the whole file, its id counts as silent, so the second
    // clip doesn't try again.
    expect(decode).toHaveBeenCalledTimes(1);
  });

  it("get a second chance with the other decoder", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    broken();
    vi.spyOn(MediaSound, "decodeFile").mockResolvedValue(buffer);
    twice();
    const { film, viaWebCodecs, fails } = await mix();
    expect([viaWebCodecs, fails]).toEqual([[], []]);
    expect(difference(film, 2, 0, 2)).toBeLessThan(MAX_ROUNDING_ERROR);
  });

  it("that are videos without sound are marked, and nothing is said", async () => {
    medium("noise", await (await fetch(silentUrl)).blob());
    open([clip({ type: "video" })]);
    expect((await mix()).fails).toEqual([]);
    expect(Media.get("noise")?.audioTrack).toBe(false);
    // The mark set by the first mix keeps the clip out of the sources of the second.
    expect((await mix()).sources).toBe(0);
  });

  it("that don't respond are left out and named once", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    vi.spyOn(FrameStep.TIMEOUT, "decode", "get").mockReturnValue(20);
    // This promise never settles, so only the time limit can end the wait. The limit is lowered
    // above to keep the test short.
    vi.spyOn(Blob.prototype, "arrayBuffer").mockReturnValue(new Promise(() => {}));
    twice();
    expect(await mix()).toMatchObject({ skipped: ['"Tiếng" (tệp noise.wav)'], fails: [], peak: 0 });
  });
});

it("a cancelled mix ends at once, even while a file doesn't respond", async () => {
  const stop = new AbortController();
  open([clip()]);
  vi.spyOn(Blob.prototype, "arrayBuffer").mockImplementation(() => {
    // The abort comes while the read is under way, and the read itself never ends, so the
    // rejection must come from the signal.
    stop.abort();
    return new Promise(() => {});
  });
  await expect(mix(stop.signal)).rejects.toMatchObject({ aborted: true });
});

it.each<[string, (close: () => void) => unknown]>([
  ["while it waits for a part of the sound", (close) => close()],
  ["between two parts", (close) => setTimeout(close)],
])("a mix that is closed %s ends at once, and decodes nothing more", async (_, when) => {
  medium("noise", await (await fetch(songUrl)).blob());
  open([clip({ dur: 4 })]);
  const whole = vi.spyOn(MediaSound, "decodeFile");
  const made = FrameStep.mixAudio(RATE, 4, () => {});
  // Kept from before the spy is installed, because the replacement still has to send the orders.
  const send = Worker.prototype.postMessage;
  vi.spyOn(Worker.prototype, "postMessage").mockImplementation(function (this: Worker, order, transfer) {
    send.call(this, order, transfer as StructuredSerializeOptions);
    if ("next" in order) when(() => made.close());
  });
  const pieces = made.pieces()[Symbol.asyncIterator]();
  const ended = async () => {
    // The pause between pieces lets a close by setTimeout happen while no piece is being
    // requested.
    while (!(await pieces.next()).done) await new Promise((resolve) => setTimeout(resolve, 5));
  };
  await expect(ended()).rejects.toThrow();
  // Closing makes running reads fail. Such an error must not be taken for an unreadable file,
  // which would be decoded again as a whole.
  expect(whole).not.toHaveBeenCalled();
});
