/*
 * Exports short compositions and reads each film back as a list of numbers: the counter video
 * shows a different number in each picture, so the list tells which source picture every film
 * frame got. A test opens a composition, adds clips, then calls `run`, often after replacing a
 * decoder, an encoder or a seek with one that misbehaves. These replacements and the time limits
 * change objects that all tests share, so they are undone afterwards, and often already before
 * `numbers`, which itself needs a working decoder.
 */
import { UI } from "../../ui/api";
import "../../model";
import "../../engine";
import "../../layers";
import "..";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { numberIn } from "../../../tests/counter";
import { App } from "../../core/app";
import type { ExportResult } from "../../core/defs";
import { type FrameSource, VideoDecodeSource } from "../../engine/decode/api";
import { FrameStep } from "../../engine/frame-step/api";
import { Renderer } from "../../engine/renderer/api";
import { VideoExportWC } from "./api";
import { clip, importCounter, open, run } from "./test-kit";

const { Engine, Project } = App;
/**
 * A copy, because tests write into `FrameStep.TIMEOUT` itself and `afterEach` needs the original
 * values.
 */
const TIMEOUT = { ...FrameStep.TIMEOUT };
const toast = vi.fn();

Object.assign(UI, { toast });

/** Returns the counter value in each picture of a film. */
async function numbers({ blob }: ExportResult): Promise<number[]> {
  const url = URL.createObjectURL(blob!);
  const source = (await VideoDecodeSource.open(url))!;
  const found: number[] = [];
  // Only the pictures end this loop. In a film of 9 frames, i = 9 asks for 0.3 s and gets the
  // picture of 0.267 s again, which is below the limit of 8.5 / 30 = 0.283 s. The half frame of
  // tolerance allows for rounded timestamps.
  for (let i = 0; ; i++) {
    const picture = (await source.frameAt(i / 30))!;
    // Past the end, the source returns the last picture again.
    if (picture.timestamp < ((i - 0.5) / 30) * 1e6) break;
    found.push(numberIn(picture));
  }
  source.close();
  URL.revokeObjectURL(url);
  return found;
}

beforeEach(async () => {
  // Later calls keep the id of the first import, so all tests share one media item.
  await importCounter();
  toast.mockClear();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

afterEach(() => {
  vi.restoreAllMocks();
  // Writes into the existing object, because other modules read the limits from it.
  Object.assign(FrameStep.TIMEOUT, TIMEOUT);
  // However an export ends, it must leave the editor as it was.
  expect([Engine.exporting, FrameStep.dec]).toEqual([false, null]);
  expect(Project.allLayers().filter(({ rt }) => rt.exportFrame)).toEqual([]);
});

describe("a film", () => {
  it("goes through cuts with one decoder", async () => {
    // Three clips of three frames each. An offset of 1 s starts at number 30, and double speed
    // takes every second number: 90, 92, 94.
    open(9);
    clip({ dur: 0.1, srcOffset: 1 });
    clip({ start: 0.1, dur: 0.1, srcOffset: 2 });
    clip({ start: 0.2, dur: 0.1, srcOffset: 3, speed: 2 });
    // A position other than the start, to see below that the export returns to it.
    Engine.seek(0.1);
    const result = await run();
    expect(await numbers(result)).toEqual([30, 31, 32, 60, 61, 62, 90, 92, 94]);
    expect(result).toMatchObject({ frames: 9, decFrames: 9, seekFrames: 0, seekTimeouts: 0 });
    // Nine frames with one opening and eight reuses: the cuts at frames 3 and 6 open no new
    // decoder.
    expect(FrameStep.decStats).toMatchObject({ opens: 1, reuse: 8 });
    expect([App.state.time, App.state.playing]).toEqual([0.1, false]);
  });

  it("doesn't wait in each frame for a player that hangs, until it answers again", async () => {
    open(9);
    const layer = clip();
    // Creates the layer's video element now, because the test has to change it before the export.
    Project.ensureRt(layer);
    await FrameStep.seekEl(layer.rt.video, 0);
    // True for frames 0 to 5, as 5 / 30 = 0.167. Frame 6, at 0.2 s, gets an answer again.
    const isHanging = () => App.state.time < 0.19;
    // An own property hides the `seeking` getter that the element inherits.
    Object.defineProperty(layer.rt.video, "seeking", { get: isHanging });
    vi.spyOn(VideoDecodeSource, "open").mockResolvedValue(null);
    const seeks: number[] = [];
    vi.spyOn(FrameStep, "seekEl").mockImplementation(async () => {
      seeks.push(Math.round(App.state.time * 30));
      return !isHanging();
    });
    expect(await run()).toMatchObject({ frames: 9, seekTimeouts: 6 });
    // After three failed seeks in a row, frames 3 to 5 don't wait while the element still reports
    // that it is seeking. They count as timeouts all the same, hence 6.
    expect(seeks).toEqual([0, 1, 2, 6, 7, 8]);
  });

  it("shows the right picture wherever a player seeks to, also just before a key frame", async () => {
    open(70);
    clip();
    const film = document.createElement("video");
    film.src = URL.createObjectURL((await run()).blob!);
    // Times late within a frame, where an inexact seek would show the next picture: 29.7 must give
    // 29, not 30.
    for (const at of [29.7, 59.7, 60.7]) {
      film.currentTime = at / 30;
      // Browsers report the end of a seek before the picture is visible.
      await expect.poll(() => !film.seeking && numberIn(film)).toBe(Math.floor(at));
    }
    URL.revokeObjectURL(film.src);
  });

  it("of an odd size and shorter than a frame has one frame of even size", async () => {
    // 0.1 frames would round to 0, but a film has at least one frame.
    open(0.1, { width: 161, height: 33 });
    const { blob } = await run();
    const url = URL.createObjectURL(blob!);
    const source = (await VideoDecodeSource.open(url))!;
    const { displayWidth, displayHeight } = (await source.frameAt(0))!;
    expect([displayWidth, displayHeight]).toEqual([162, 34]);
    // Asking for 1 s gives the last picture. Its timestamp of 0 proves that there is no second
    // one.
    expect((await source.frameAt(1))!.timestamp).toBe(0);
    source.close();
  });

  it("asks only once whether a file can be decoded, and seeks instead", async () => {
    open(6);
    clip({ srcOffset: 1 });
    const asked = vi.spyOn(VideoDecodeSource, "open").mockResolvedValue(null);
    const result = await run();
    expect(asked).toHaveBeenCalledOnce();
    // `numbers` opens the film with the same function, so the real one must be back first.
    asked.mockRestore();
    expect(await numbers(result)).toEqual([30, 31, 32, 33, 34, 35]);
    expect(result).toMatchObject({ decFrames: 0, seekFrames: 6 });
  });
});

it("a decoder that gives neither pictures nor an error is left for the media element", async () => {
  open(6);
  clip({ srcOffset: 1 });
  class Silent extends VideoDecoder {
    constructor(init: VideoDecoderInit) {
      // Decoded pictures are closed at once and never handed on, while the error callback stays in
      // place and is simply not called.
      super({ ...init, output: (frame) => frame.close() });
    }
  }
  vi.stubGlobal("VideoDecoder", Silent);
  const result = await run();
  vi.unstubAllGlobals();
  expect(await numbers(result)).toEqual([30, 31, 32, 33, 34, 35]);
  expect(result).toMatchObject({ decFrames: 0, seekFrames: 6, seekTimeouts: 0 });
});

describe("trouble with a frame", () => {
  /** Delays the third frame of the real decoder until the returned function is called. */
  async function slowDecoder(): Promise<() => void> {
    const { open: openReal } = VideoDecodeSource;
    let go = () => {};
    const held = new Promise<void>((resolve) => {
      go = resolve;
    });
    // Counts over all sources that the mock opens, so only one request in the whole export is
    // held.
    let asked = 0;
    vi.spyOn(VideoDecodeSource, "open").mockImplementation(async (url) => {
      const source = (await openReal(url))!;
      // A second source answers the held request, so that the first one keeps its position for the
      // frames after it.
      const late = await openReal(url);
      return {
        info: source.info,
        damaged: false,
        _resets: 0,
        // A getter, because the value changes while the source decodes; a copy would stay at its
        // first value.
        get _lastUs() {
          return source._lastUs;
        },
        close: () => source.close(),
        async frameAt(t: number) {
          if (++asked !== 3) return source.frameAt(t);
          await held;
          // The picture at 4 s has the number 120. The film shows 30 to 41, so it would stand out
          // if it got into a later frame.
          return late!.frameAt(4);
        },
      } satisfies FrameSource;
    });
    return () => go();
  }

  /** Shortens the time limit for the one frame that never arrives. Other frames may take long on a busy computer. */
  const limitOnly = (short: boolean) => {
    // `FilmExport` reads this limit anew for each attempt, so a change from the progress callback
    // takes effect at the next one.
    FrameStep.TIMEOUT.frame = short ? 300 : TIMEOUT.frame;
  };

  it("that comes too late reaches no later frame", async () => {
    open(12);
    clip({ srcOffset: 1 });
    const release = await slowDecoder();
    let isSecondTry = false;
    const result = await run(null, (_, text = "") => {
      // Stays true once the fallback was announced, so the second attempt at frame 3 gets the
      // usual limit and can succeed.
      isSecondTry ||= text.includes("dự phòng");
      limitOnly(text.startsWith("Khung 3/") && !isSecondTry);
      // By now frame 3 is finished, so its late picture arrives in the middle of another frame.
      if (text.startsWith("Khung 6/")) release();
    });
    vi.restoreAllMocks();
    expect(await numbers(result)).toEqual(Array.from({ length: 12 }, (_, i) => 30 + i));
    expect(result).toMatchObject({ seekTimeouts: 1 });
  });

  it("that never comes shows the picture before it, and says so", async () => {
    open(6);
    clip({ srcOffset: 1 });
    vi.spyOn(VideoDecodeSource, "supported").mockReturnValue(false);
    const { seekEl } = FrameStep;
    // Source time 1.1 s is number 33, the fourth frame. Its seek never settles, in the first
    // attempt or in the second, so the export has to repeat number 32.
    vi.spyOn(FrameStep, "seekEl").mockImplementation((element, t) =>
      Math.floor(t * 30) === 33 ? new Promise(() => {}) : seekEl(element, t),
    );
    const result = await run(null, (_, text = "") => limitOnly(text.startsWith("Khung 4/")));
    vi.restoreAllMocks();
    expect(await numbers(result)).toEqual([30, 31, 32, 32, 34, 35]);
    expect(result).toMatchObject({ seekTimeouts: 1, frames: 6 });
    expect(toast.mock.calls.map(([text]) => text)).toEqual([
      "Khung 0:00.1 bị kẹt (tua video «đếm.mp4»...) — dùng khung trước.",
    ]);
    expect(result.losses).toEqual([
      "Có 1 lần video tua quá lâu (tệp lỗi / quá nặng) — khung đó dùng hình gần nhất.",
    ]);
  });

  it("that lacks a picture waits for it, and names one that can't be had", async () => {
    open(3);
    let asked = 0;
    App.registerLayerType({
      id: "late",
      getSize: () => ({ w: 160, h: 32 }),
      whenReady: async ({ name }) => void (name === "muộn" && asked++),
      draw(ctx, layer) {
        ctx.fillStyle = "#fff";
        // It is asked for the first time before the export, and then only if a frame waits for it.
        if (layer.name === "muộn" && asked > 1) ctx.fillRect(-80, -16, 160, 32);
        else Renderer.reportMissing("part", layer);
      },
    });
    // Only the first layer ever gets its picture. The second reports a missing one in all three
    // frames, which the export must list once, with their count.
    for (const name of ["muộn", "hỏng"])
      Object.assign(Project.addLayer("late", {}), { name, start: 0, dur: 1 });
    const result = await run();
    expect(await numbers(result)).toEqual([65_535, 65_535, 65_535]);
    expect(result.losses).toEqual(['Thiếu hình của lớp "hỏng" ở 3 khung hình, từ 0:00.']);
  });

  it("while drawing stops the export and names it", async () => {
    open(6);
    const { render } = Renderer;
    vi.spyOn(Renderer, "render").mockImplementation((ctx, t) => {
      // Frames 0 and 1, at 0 and 0.033 s, are drawn. The third, at 0.067 s, fails, and the message
      // must name it.
      if (Engine.exporting && t > 0.05) throw new Error("hỏng");
      render(ctx, t);
    });
    await expect(run()).rejects.toThrow("Lỗi vẽ Khung 3/6 (0:00.1) — vẽ lớp...: hỏng");
  });
});

describe("an encoder of the graphics card", () => {
  /**
   * Returns an encoder that fails after `taken` pictures on the graphics card. With `silent`, it stops answering
   * instead of reporting an error.
   */
  function failingCard(taken: number, silent: boolean) {
    return class extends VideoEncoder {
      readonly #fail: WebCodecsErrorCallback;
      /**
       * Infinity stays Infinity when it is decremented, so an encoder that isn't configured for
       * the card never fails.
       */
      #left = Number.POSITIVE_INFINITY;

      constructor(init: VideoEncoderInit) {
        super(init);
        this.#fail = init.error;
      }

      /**
       * Reports support for the card on every computer. `configure` then really encodes in
       * software, so the tests need no graphics card.
       */
      static override isConfigSupported = async ({ hardwareAcceleration }: VideoEncoderConfig) => ({
        supported: hardwareAcceleration !== "no-preference",
      });

      override configure(config: VideoEncoderConfig) {
        const isCard = config.hardwareAcceleration === "prefer-hardware";
        if (isCard) this.#left = taken;
        // The software encoder gets the usual time limit, because the computer may be busy.
        FrameStep.TIMEOUT.encode = isCard ? 1000 : TIMEOUT.encode;
        super.configure({ ...config, hardwareAcceleration: "prefer-software" });
      }

      override encode(frame: VideoFrame, options?: VideoEncoderEncodeOptions) {
        // With `taken` = 20, calls 1 to 20 are encoded. Call 21 finds 0, leaves -1 and fails.
        if (this.#left-- > 0) return super.encode(frame, options);
        if (silent) return;
        // Browsers close an encoder before they report its error, so the callback must find it
        // closed here too.
        this.close();
        this.#fail(new DOMException("Encoding error.", "EncodingError"));
      }

      override flush() {
        // Below zero means that a picture was refused. Only then does flushing hang, as with a
        // card that has stopped.
        return this.#left < 0 ? new Promise<void>(() => {}) : super.flush();
      }
    };
  }

  afterEach(() => {
    // The flag outlives an export, so without this the next case would not try the card at all.
    VideoExportWC.cardFails = false;
    vi.unstubAllGlobals();
  });

  it.each([
    ["fails at once", 0, false],
    ["fails after some pictures", 20, false],
    ["never answers", 0, true],
    ["stops to answer", 20, true],
  ])("that %s leaves the film to the processor, and all later ones", async (_, taken, silent) => {
    open(30);
    clip({ srcOffset: 1 });
    vi.stubGlobal("VideoEncoder", failingCard(taken, silent));
    const result = await run();
    // All 30 numbers in order: pictures that the card had already taken are neither lost nor
    // doubled.
    expect(await numbers(result)).toEqual(Array.from({ length: 30 }, (_, i) => 30 + i));
    expect(result).toMatchObject({ encHw: false, info: expect.stringContaining("mã hóa: CPU") });
    const told: string[] = [];
    await run(null, (_, text = "") => told.push(text));
    // Makes sure that messages were collected, since the next check would also pass on an empty
    // list.
    expect(told.filter((text) => text.startsWith("Khung 1/30")).length).toBeGreaterThan(0);
    expect(told.some((text) => text.includes("bị lỗi"))).toBe(false);
  });
});

describe("cancelling", () => {
  it.each(["Chuẩn bị ảnh", "Khung 2/"])("at «%s» ends the export", async (moment) => {
    // Ten seconds of film, so that plenty is left to do at either moment.
    open(300);
    clip();
    const stop = new AbortController();
    const ended = run(stop.signal, (_, text) => {
      if (text?.startsWith(moment)) stop.abort();
    }) as Promise<ExportResult>;
    const outcome = await ended.catch((error: Error) => error.message);
    // Depending on where the abort is noticed, the export resolves as cancelled or rejects with
    // this message. Both are valid ends.
    expect([{ cancelled: true }, "Đã hủy"]).toContainEqual(outcome);
  });
});
