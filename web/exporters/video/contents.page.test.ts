/*
 * Exports short films of 320 × 180 and checks how the encoder's content hint follows what they
 * show. The first group decodes a late frame of the finished film and looks for traces of a shape
 * that has already left the picture. The second group replaces the global `VideoEncoder` with a
 * subclass that records each configuration, then compares at which picture the hint changed. In
 * both groups, the project is opened first, then the layers are built, then `run` exports them.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { VideoDecodeSource } from "../../engine/decode/api";
import { clip, importCounter, open, run } from "./test-kit";

const { Project } = App;

beforeEach(importCounter);

describe("flat shapes over a colour that is equally bright", () => {
  const solid = (color: string, w: number, h: number, fields: Partial<Layer> = {}) => {
    const layer = Project.addLayer("solid", { select: false });
    Object.assign(layer, { start: 0, pos: [160, 90] }, fields);
    return Object.assign(layer, { data: { ...layer.data, color, w, h } });
  };

  // A blue box turns and moves over a green area from x = 60 to x = 420 within 1.2 seconds. Its
  // half diagonal is about 44 pixels, so at the end it lies completely outside the 320 pixels of
  // the frame, and any blue left is a trace.
  function moveOver(start: number): void {
    solid("#30a050", 320, 180, { start });
    const moving = solid("#508cff", 80, 36, { start });
    App.Anim.setKey(moving, "pos", start, [60, 90]);
    App.Anim.setKey(moving, "pos", start + 1.2, [420, 90]);
    App.Anim.setKey(moving, "rotation", start, 0);
    App.Anim.setKey(moving, "rotation", start + 1.2, 120);
  }

  // The last of these frames is at 39 / 30 = 1.3 seconds, after the box has arrived at 1.2.
  const FRAMES = 40;
  const filling: Partial<Layer> = { pos: [160, 90], scale: [200, 600] };

  it.each<[string, number, () => void]>([
    ["alone", 0, () => moveOver(0)],
    [
      "with a clip in a corner",
      0,
      () => {
        moveOver(0);
        clip({ pos: [280, 20], scale: [50, 50] });
      },
    ],
    [
      "with a composition in a corner that is full of a clip",
      0,
      () => {
        moveOver(0);
        const inner = Project.precompose([clip(filling)], "Lồng")!;
        Object.assign(inner, { pos: [280, 20], scale: [25, 20] });
      },
    ],
    [
      "above a clip that they hide",
      0,
      () => {
        clip(filling);
        moveOver(0);
      },
    ],
    [
      "after a clip over the whole frame",
      1.5,
      () => {
        clip({ ...filling, dur: 1.5 });
        moveOver(1.5);
      },
    ],
  ])("leave nothing behind, %s", async (_, start, build) => {
    open(30 * start + FRAMES, { width: 320, height: 180 });
    build();
    const url = URL.createObjectURL((await run()).blob!);
    const source = (await VideoDecodeSource.open(url))!;
    const ctx = new OffscreenCanvas(320, 180).getContext("2d")!;
    ctx.drawImage((await source.frameAt(start + (FRAMES - 1) / 30))!, 0, 0);
    source.close();
    URL.revokeObjectURL(url);
    // Skips the top 50 rows, because some cases place a clip there that may contain blue of its
    // own.
    const { data } = ctx.getImageData(0, 50, 320, 130);
    // Every fourth byte from index 2 is blue. The green area has a blue value of 80 and the box
    // 255, so 140 separates them with room for encoding losses.
    expect(data.filter((blue, i) => i % 4 === 2 && blue > 140).length).toBe(0);
  });

  /**
   * Watches the film's encoder. The returned function lists each configuration: the number of pictures encoded before
   * it, and its content hint.
   */
  function watchedEncoder(isOdd: boolean) {
    // There is one entry per encoder, because testing whether the hint can change uses a separate
    // encoder with three pictures.
    const films: { pictures: number; hints: [number, string][] }[] = [];
    class Watched extends VideoEncoder {
      readonly #film: (typeof films)[number] = { pictures: 0, hints: [] };
      constructor({ output, error }: VideoEncoderInit) {
        super({
          error,
          output(chunk, meta) {
            // The test pictures have the timestamps 0, 1 and 2, so appending the timestamp gives
            // three different descriptions, and the program must conclude that the hint can't
            // change.
            const decoder = isOdd && meta?.decoderConfig;
            // Changes the decoder description with each picture, like encoders that write their current settings into
            // it.
            if (decoder)
              decoder.description = Uint8Array.of(
                ...new Uint8Array(decoder.description as ArrayBuffer),
                chunk.timestamp,
              );
            output(chunk, meta);
          },
        });
        films.push(this.#film);
      }
      override configure(config: VideoEncoderConfig) {
        // Stores the count before the next picture, so an entry of 41 means that the new hint
        // applies from frame 41 on.
        this.#film.hints.push([this.#film.pictures, config.contentHint ?? ""]);
        super.configure(config);
      }
      override encode(frame: VideoFrame, options?: VideoEncoderEncodeOptions) {
        this.#film.pictures++;
        super.encode(frame, options);
      }
    }
    // Must happen before the export, which looks up the global class when it creates its encoders.
    vi.stubGlobal("VideoEncoder", Watched);
    // The film itself is recognised by its 90 pictures, so this number must match the length
    // passed to `open`.
    return () => films.find(({ pictures }) => pictures === 90)!.hints;
  }

  it.each<[string, boolean, () => void, [number, string][]]>([
    ["stay as they are for clips alone, however small", false, () => clip({ dur: 3 }), [[0, ""]]],
    [
      "change on the picture of a cut, but not for a moment",
      false,
      () => {
        clip({ ...filling, dur: 3 });
        // Covers frames 15 to 26. Half a second after frame 15, at frame 30, the clip is visible
        // again, so the part is too short for a switch.
        solid("#30a050", 320, 180, { start: 0.5, dur: 0.4 });
        // Frame 41 lies between two regular checks, which are 10 frames apart. The switch must
        // still fall exactly on it, because the next check is moved back to the cut.
        solid("#30a050", 320, 180, { start: 41 / 30 });
      },
      [
        [0, ""],
        [41, "detail"],
      ],
    ],
    [
      "stay where another setting needs another decoder",
      true,
      () => solid("#30a050", 320, 180, { start: 1 }) && clip({ ...filling, dur: 1 }),
      [[0, ""]],
    ],
  ])("the encoder's settings %s", async (_, isOdd, build, hints) => {
    open(90, { width: 320, height: 180 });
    build();
    const seen = watchedEncoder(isOdd);
    await run();
    vi.unstubAllGlobals();
    // The list can be read only now, since the film's encoder is found by its final number of
    // pictures.
    expect(seen()).toEqual(hints);
  });
});
