/*
 * Runs `ExportSound` through whole exports in a browser and checks the chosen sound format, the
 * packets and the texts for the user. `run` goes from opening to the report with a faked mix, and
 * hands over a WAV file as the finished film, which is read again to verify the sound. The encoder
 * and `MovPcm.build` are faked before each test, and a test can replace these fakes. Mocks,
 * globals and the switches on `VideoExportWC` are shared by all tests, so they are reset after
 * each one.
 */
import { UI } from "../../ui/api";
import "../../model";
import "../../engine";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { Media } from "../../engine/media/api";
import { type EncoderConfig, ExportSound, type SoundtrackOptions, VideoExportWC } from "../video/api";
import "../video/config";
import { FrameStep } from "../../engine/frame-step/api";
import { type FilmMix, type MixNotes, MovPcm, type Stereo } from "./api";
import ".";

const RATE = 48_000;
Object.assign(UI, { toast: vi.fn() });
const AAC = { codec: "mp4a.40.2", numberOfChannels: 2, sampleRate: RATE, bitrate: 192_000 };
const picture = { W: 2, H: 2, video: {} as VideoEncoderConfig };

/**
 * The sine reaches `level` on both channels, so a level of 0.5 appears as -6 dB in the reports.
 */
const tone = (level: number, seconds = 1): AudioBuffer => {
  const buffer = new AudioBuffer({ length: seconds * RATE, sampleRate: RATE, numberOfChannels: 2 });
  for (const channel of [0, 1]) {
    buffer.copyToChannel(
      buffer.getChannelData(channel).map((_, i) => Math.sin(i / 20) * level),
      channel,
    );
  }
  return buffer;
};
/** Returns a WAV file that stands in for a film with this sound. Browsers decode both in the same way. */
const film = (level: number) => new Blob([Media._wav(tone(level))]);

/** Returns a fake of the browser's audio encoder. Its output is `packets` packets of half a second each. */
const fakeEncoder = (packets: number) =>
  class {
    static isConfigSupported = async () => ({ supported: true });
    state = "configured";
    /**
     * The queue looks empty at all times, so it can't be what slows an export down.
     */
    encodeQueueSize = 0;
    constructor(private readonly init: AudioEncoderInit) {}
    configure() {}
    /**
     * The input is dropped. What comes out depends only on `packets`, and comes out during
     * `flush`.
     */
    encode() {}
    close() {}
    async flush() {
      for (let i = 0; i < packets; i++) {
        // Two packets start at 0 and 500,000 µs, and so cover the film of one second that `run`
        // exports.
        const times = { type: "key", timestamp: i * 500_000, duration: 500_000 } as const;
        this.init.output(new EncodedAudioChunk({ ...times, data: new Uint8Array(9) }), {});
      }
    }
  };

interface Run {
  /**
   * Flattens the mix for short test rows: `peak` is a number instead of a function, and the lists
   * of `notes` stand beside the other fields.
   */
  mix?: Partial<Omit<FilmMix, "peak" | "notes"> & MixNotes & { peak: number }>;
  config?: Partial<EncoderConfig>;
  hasAudio?: boolean;
  /** Amplitude of the tone in the mix and in the finished film. */
  level?: number;
  /**
   * The finished film that is read again. By default it holds the same tone as the mix, so that
   * the check can succeed.
   */
  blob?: Blob;
}

async function run({ mix = {}, config = {}, hasAudio = true, level = 0.5, blob }: Run = {}) {
  const buffer = tone(level);
  // The mix reports the tone's own level as its peak unless a test claims another one. The
  // remaining fields are spread last into the mix below and replace its defaults, such as
  // `sources`.
  const { peak = level, fails = [], skipped = [], ...others } = mix;
  vi.spyOn(FrameStep, "mixAudio").mockReturnValue({
    rate: RATE,
    length: RATE,
    sources: 1,
    notes: { fails, skipped, viaWebCodecs: [] },
    peak: () => peak,
    async *pieces(): AsyncGenerator<Stereo> {
      yield [buffer.getChannelData(0), buffer.getChannelData(1)];
    },
    close() {},
    ...others,
  });
  const packets: { timestamp: number; duration: number | null; size: number }[] = [];
  const add: NonNullable<SoundtrackOptions["track"]>["add"] = (data, { timestamp, duration }) =>
    packets.push({ timestamp, duration, size: data.length });
  // A test can set `audio` to null. Then no track is handed over either.
  const settings: EncoderConfig = { ...picture, audio: AAC, ...config };
  const sound = ExportSound.open({
    config: settings,
    hasAudio,
    duration: 1,
    signal: null,
    track: settings.audio && { add },
    // Throws the error again, so that a failure inside the export isn't silently lost.
    fail: (error) => {
      throw error;
    },
  });
  await sound.encode();
  // The encoder must have given out its last packets before `finish` judges the result.
  await sound.flush();
  const finished = await sound.finish(blob ?? film(level));
  sound.close();
  return { packets, finished, report: sound.report(finished) };
}

beforeEach(() => {
  // `film` returns a WAV file, which has no MP4 index to add a track to, so joining is faked.
  vi.spyOn(MovPcm, "build").mockImplementation(async () => new Blob(["mov"]));
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.stubGlobal("AudioEncoder", fakeEncoder(2));
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // These switches are set by plain assignment, which restoring the mocks doesn't undo.
  Object.assign(VideoExportWC, { forceVerifyFail: false, noVerify: false, verifyWindow: null });
});

it("AAC is made on every system, and covers the film to its end", async () => {
  // Removes the fake encoder, so this test uses the browser's own.
  vi.unstubAllGlobals();
  const { packets, finished, report } = await run();
  const end = packets.at(-1)!;
  // An encoder may put a lead-in before the film, so the first packet may start before 0. There
  // must be no gap at the start, and none before the end at 1,000,000 µs.
  expect(packets[0].timestamp).toBeLessThanOrEqual(0);
  expect(end.timestamp + (end.duration ?? 0)).toBeGreaterThanOrEqual(1e6);
  expect(finished).toMatchObject({ mode: "aac", verify: "ok", fallback: false });
  expect(report.info).toBe("AAC, 1 nguồn, đỉnh -6 dB, kiểm tra: ok");
  expect([...report.fileWarnings, ...report.soundWarnings]).toEqual([]);
});

describe("the finished film is read again", () => {
  const apple = () => vi.spyOn(navigator, "userAgent", "get").mockReturnValue("iPhone");
  // `fallback` is true because AAC was tried first. Where PCM is planned from the start, it is
  // false.
  const pcm = (reason: string) => ({ mode: "pcm", fallback: true, reason });
  // Each row gives a name, the input, the expected outcome and an optional preparation. In the
  // first row, the mix peaks at 0.5 but the film only at 0.01, which counts as lost sound. An
  // unreadable film keeps its AAC sound in general, but on an iPhone it is replaced by PCM.
  it.each<[string, Run, object, (() => unknown)?]>([
    ["silent", { blob: film(0.01) }, pcm("tiếng AAC xuất ra bị im lặng")],
    ["too quiet to judge", { level: 0.002, blob: film(0) }, { mode: "aac", verify: "skip" }],
    [
      "unreadable",
      { blob: new Blob(["?"]) },
      { mode: "aac", verify: expect.stringContaining("không đọc lại được (") },
    ],
    ["unreadable for Apple", { blob: new Blob(["?"]) }, pcm("không đọc lại được tiếng AAC vừa xuất"), apple],
    ["as a test", {}, pcm("thử nghiệm"), () => Object.assign(VideoExportWC, { forceVerifyFail: true })],
    [
      "not at all",
      { blob: film(0) },
      { verify: "skip" },
      () => Object.assign(VideoExportWC, { noVerify: true }),
    ],
  ])("%s", async (_, given, expected, before) => {
    // The switches and the user agent must be set before the export starts.
    before?.();
    expect((await run(given)).finished).toMatchObject(expected);
  });

  it("an encoder that gives out too little is found, whatever its packets weigh", async () => {
    // Replaces the encoder with one that accepts everything and gives out no packet at all.
    vi.stubGlobal("AudioEncoder", fakeEncoder(0));
    expect((await run()).finished).toMatchObject(pcm("bộ mã hóa AAC không trả dữ liệu"));
  });
});

describe("uncompressed sound", () => {
  const config = { audio: null, pcm: true, sampleRate: RATE, reason: "thử nghiệm" } as const;

  it("is told, with its reason", async () => {
    const { finished, report } = await run({ config });
    expect(finished).toMatchObject({ mode: "pcm", fallback: false, reason: "thử nghiệm" });
    expect(report.info).toBe("PCM 16-bit (.mov), 1 nguồn, đỉnh -6 dB");
    expect(report.fileWarnings).toEqual([expect.stringContaining("PCM trong tệp .MOV (thử nghiệm)")]);
  });

  it("that can't be written is missing in the film, which is told until the user has read it", async () => {
    // Joining the sound fails after the film is finished. The export still completes with mode
    // "none", and the message of the error becomes part of the reason.
    vi.spyOn(MovPcm, "build").mockRejectedValue(new Error("quá lớn"));
    const { finished, report } = await run({ config });
    const reason = "ghép PCM lỗi: quá lớn";
    expect(finished).toMatchObject({ mode: "none", reason });
    expect(report.info).toBe("KHÔNG CÓ");
    expect(report.losses).toEqual([`Video sẽ KHÔNG có tiếng: ${reason}`]);
  });
});

// The peaks lie on either side of the limits in the report: 0.0001 is below 0.0005, and 2 is above
// 1.06. With 0 sources, only the missing layers are told, because the warning about silence needs
// at least one source.
it.each<[string, Run["mix"], string[]]>([
  ["near silence", { peak: 0.0001 }, ["Tiếng trộn ra gần như IM LẶNG"]],
  ["what was cut off", { peak: 2 }, ["Tiếng QUÁ TO: đỉnh +6 dB"]],
  ["nothing in range", { sources: 0, peak: 0 }, ["Có lớp tiếng nhưng không lớp nào"]],
])("warns of %s", async (_, mix, texts) => {
  const { report } = await run({ mix });
  expect(report.soundWarnings).toEqual(texts.map((text) => expect.stringContaining(text)));
  expect(report.info).not.toContain("kiểm tra: ok");
});

it("names the files and clips whose sound is missing", async () => {
  // A peak of 0 with one source would normally give the warning about silence. The missing files
  // explain it here, so only `losses` has messages.
  const mix = { fails: ["a.mp3", "b.mp3"], skipped: ['"Mưa" (tệp c.mp3)'], peak: 0 };
  const { report } = await run({ mix });
  expect(report.soundWarnings).toEqual([]);
  expect(report.losses).toEqual([
    "Không đọc được tiếng của: a.mp3, b.mp3 — phần tiếng đó sẽ bị thiếu.",
    'Bỏ qua tiếng của lớp "Mưa" (tệp c.mp3): đọc tiếng quá 45 giây (tệp lỗi hoặc trình duyệt không đọc được) — video vẫn xuất, thiếu phần tiếng này.',
  ]);
});

it("is encoded while the pictures are, never far ahead of them or behind them", async () => {
  // Counts the seconds that have been requested from the mix. The generator below uses it as its
  // loop variable, so the test can watch how far the encoding has come.
  let seconds = 0;
  const second: Stereo = [new Float32Array(RATE), new Float32Array(RATE)];
  vi.spyOn(FrameStep, "mixAudio").mockImplementation((_, __, onProgress) => ({
    rate: RATE,
    length: 100 * RATE,
    sources: 1,
    notes: { fails: [], skipped: [], viaWebCodecs: [] },
    peak: () => 0,
    async *pieces() {
      for (seconds = 0; seconds < 100; seconds++) {
        // Progress is told before each second is handed over, and its text names that second.
        onProgress(seconds / 100, `giây ${seconds}`);
        yield second;
      }
    },
    close() {},
  }));
  const options = { hasAudio: true, duration: 100, signal: null, track: { add() {} }, fail: vi.fn() };
  const sound = ExportSound.open({ ...options, config: { ...picture, audio: AAC } });
  const texts: string[] = [];
  await sound.encode();
  await sound.reach(1, (text) => texts.push(text));
  // The sound goes on in the background after `reach(1)` has resolved, up to some distance ahead
  // of the pictures.
  await vi.waitFor(() => expect(seconds).toBeGreaterThan(20));
  // Gives an encoder without a limit the time to run on. The fake encoder's queue is empty, so the
  // limit must come from `ExportSound`.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(seconds).toBeLessThan(40);
  // The pictures are now ahead of the sound, so this waits until the sound has caught up.
  // Meanwhile the progress texts of the mix reach the callback, "giây 50" among them.
  await sound.reach(60, (text) => texts.push(text));
  expect(seconds).toBeGreaterThan(58);
  expect(texts).toContain("giây 50");
  // The pictures were only reported up to second 60. `flush` has to fetch the rest without waiting
  // for them, and without calling `fail`.
  await sound.flush();
  expect([seconds, options.fail.mock.calls]).toEqual([100, []]);
  sound.close();
});
