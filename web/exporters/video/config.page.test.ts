/*
 * Checks which encoder settings are chosen when the browser's answers are given by the test:
 * `isConfigSupported` and `isTypeSupported` are replaced, so the codecs of the machine don't
 * matter. The tests of pictures and sound go through the `config` helper and compare the settings
 * it returns, in some cases also the order of the questions. `VideoExportWC` is one object shared
 * by all tests, so its switches and the replaced functions are reset after each test. `./config`
 * must be imported for its side effect, which fills in `config` and `VideoExportBitrate`.
 */
import "../../model";
import "../../engine";
import { afterEach, describe, expect, it, vi } from "vitest";
import { App } from "../../core/app";
import { defaultComp } from "../../model/comp";
import { VideoExportMime, VideoExportWC } from "./api";
import "./config";
import "./recorder-types";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // Restoring mocks doesn't touch plain properties, so switches that a test sets would otherwise
  // stay set for the next one.
  Object.assign(VideoExportWC, { noOpus: false, forcePcm: false, noHw: false });
});

// The first row is 1920 × 1080 × 30 × 0.05 = 3,110,400. An unknown quality counts as "high". The
// limits apply last: 3840 × 2160 × 60 × 0.3 = 149,299,200 is cut to 80,000,000, and 320 × 240 × 30
// × 0.3 = 691,200 is raised to 1,500,000.
it.each([
  [{ quality: "low" }, {}, 3_110_400],
  [{ quality: "high" }, { width: 1080, height: 1920 }, 9_953_280],
  [{ quality: "?" }, {}, 9_953_280],
  [{ quality: "veryhigh" }, { width: 3840, height: 2160, fps: 60 }, 80_000_000],
  [{ quality: "veryhigh" }, { width: 320, height: 240 }, 1_500_000],
  [{ bitrate: 0.5 }, {}, 1_000_000],
  [{ bitrate: 100 }, {}, 80_000_000],
])("options %o for %o: %i bits a second", (options, comp, bits) => {
  const size = { ...defaultComp(), width: 1920, height: 1080, fps: 30, ...comp };
  expect(App.VideoExportBitrate(options, size)).toBe(bits);
});

/** Makes the browser accept only some encoder settings. Returns the settings that the program asks for, in order. */
function accept<T>(encoder: object, taken: (config: T) => boolean): T[] {
  // This array is returned while still empty and grows with each question, so read it after
  // `config` has finished.
  const asked: T[] = [];
  vi.spyOn(encoder as typeof VideoEncoder, "isConfigSupported").mockImplementation(async (config) => {
    asked.push(config as T);
    return { supported: taken(config as T) };
  });
  return asked;
}

const config = (w: number, h: number, needAudio = false, rate = 48_000) =>
  VideoExportWC.config(w, h, 30, 5e6, needAudio, rate);

describe("the pictures' settings", () => {
  it("asks each codec with hardware first, and then without", async () => {
    // Refusing the first codec completely and the second one with hardware makes the search go
    // through four questions. It must stop there, without asking for the remaining codecs.
    const asked = accept<VideoEncoderConfig>(
      VideoEncoder,
      ({ codec, hardwareAcceleration }) =>
        codec.startsWith("avc1.4d") && hardwareAcceleration === "no-preference",
    );
    expect((await config(1920, 1080))?.video.codec).toBe("avc1.4d0028");
    expect(asked.map(({ codec, hardwareAcceleration }) => [codec, hardwareAcceleration])).toEqual([
      ["avc1.640028", "prefer-hardware"],
      ["avc1.640028", "no-preference"],
      ["avc1.4d0028", "prefer-hardware"],
      ["avc1.4d0028", "no-preference"],
    ]);
  });

  // The codec depends on the rounded size: 1920 × 1082 = 2,077,440 pixels is just above the Full
  // HD limit of 2,073,600.
  it.each([
    [1920, 1080, 1920, 1080, "avc1.640028"],
    [1920, 1082, 1920, 1082, "avc1.640033"],
    [1921, 1081, 1922, 1082, "avc1.640033"],
    [1, 1, 2, 2, "avc1.640028"],
  ])("%i × %i is encoded as %i × %i with %s", async (w, h, W, H, codec) => {
    accept(VideoEncoder, () => true);
    const found = await config(w, h);
    expect(found).toMatchObject({ W, H, audio: null, video: { width: W, height: H, codec } });
  });

  it("there are none when every question is refused or fails", async () => {
    // A rejected promise must count like a refusal and not reach the caller.
    vi.spyOn(VideoEncoder, "isConfigSupported").mockRejectedValue(new Error("no"));
    expect(await config(1920, 1080)).toBeNull();
  });
});

describe("the sound's settings", () => {
  const sound = async (taken: (config: AudioEncoderConfig) => boolean, rate?: number) => {
    // The pictures must be accepted first, because `config` returns before it looks at the sound
    // if they are not.
    accept(VideoEncoder, () => true);
    const asked = accept(AudioEncoder, taken);
    return { found: await config(640, 360, true, rate), asked };
  };

  it("prefers AAC at the wanted rate, raw if possible", async () => {
    // 44,100 is asked first as the wanted rate and isn't asked again as one of the standard rates.
    const { found, asked } = await sound((one) => one.sampleRate === 48_000 && !("aac" in one), 44_100);
    expect(asked.map((one) => [one.sampleRate, "aac" in one])).toEqual([
      [44_100, true],
      [44_100, false],
      [48_000, true],
      [48_000, false],
    ]);
    expect(found?.audio).toMatchObject({ codec: "mp4a.40.2", sampleRate: 48_000 });
  });

  it("takes Opus where there is no AAC, but not for Apple's devices", async () => {
    const opusOnly = ({ codec }: AudioEncoderConfig) => codec === "opus";
    expect((await sound(opusOnly)).found?.audio?.codec).toBe("opus");
    vi.spyOn(navigator, "userAgent", "get").mockReturnValue("Mozilla/5.0 (iPhone) Safari/605");
    const { found } = await sound(opusOnly);
    expect(found).toMatchObject({ audio: null, pcm: true, reason: "trình duyệt không mã hóa được AAC" });
  });

  it("is uncompressed without an encoder, and no film is encoded without offline mixing", async () => {
    accept(VideoEncoder, () => true);
    // The properties are deleted, not set to undefined, because the program tests for them with
    // `in`. The mock clean-up doesn't bring deleted properties back, so they are kept here.
    const { AudioEncoder: encoder, OfflineAudioContext: offline } = window;
    Reflect.deleteProperty(window, "AudioEncoder");
    expect(await config(640, 360, true)).toMatchObject({
      pcm: true,
      sampleRate: 48_000,
      reason: "trình duyệt không có bộ mã hóa tiếng (AudioEncoder)",
    });
    Reflect.deleteProperty(window, "OfflineAudioContext");
    // The second null is the `audio` field of settings that were found. Without settings, `?.`
    // would give undefined and the comparison would fail.
    expect([await config(640, 360, true), (await config(640, 360))?.audio]).toEqual([null, null]);
    Object.assign(window, { AudioEncoder: encoder, OfflineAudioContext: offline });
  });
});

it("recorders get the first type that they accept", () => {
  const taken = vi
    .spyOn(MediaRecorder, "isTypeSupported")
    .mockImplementation((type) => type.includes("webm"));
  expect(["mp4", "webm", "auto"].map(VideoExportMime.pick)).toEqual([
    null,
    "video/webm;codecs=vp9,opus",
    "video/webm;codecs=vp9,opus",
  ]);
  // Only two types are accepted now, and the one that names its codecs must come before the plain
  // one.
  taken.mockImplementation((type) => type === "video/mp4" || type.endsWith('"avc1, mp4a.40.2"'));
  expect(VideoExportMime.mp4List()).toEqual(['video/mp4;codecs="avc1, mp4a.40.2"', "video/mp4"]);
  taken.mockReturnValue(false);
  // With "auto", the result is an empty string when nothing is accepted, whereas a named format
  // that is refused gives null.
  expect(VideoExportMime.pick("auto")).toBe("");
  vi.stubGlobal("MediaRecorder", undefined);
  expect(VideoExportMime.mp4List()).toEqual([]);
});
