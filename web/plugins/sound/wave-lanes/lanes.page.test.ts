/*
 * Checks the waveform lanes on real canvases and with real clicks. An artificial sound with one
 * beat replaces the peaks of a sound file, and the pixels then show where the beat was drawn, in
 * the lane as well as in the clip's small waveform from `Volume`. The last test clicks the button
 * of a row whose id exists in two compositions.
 */
import "../../../model";
import "../../../engine";
import { expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Media, type MediaPeaks } from "../../../engine/media/api";
import { MediaSound } from "../../../engine/sound/api";
import { defaultComp } from "../../../model/comp";
import { newLayer } from "../../../model/layer";
import { Tracks } from "../../../model/tracks/api";
import { colors } from "../volume/colors";
import { gain } from "../volume/gain";
import { wave } from "../volume/wave";
import { Volume } from "../volume-api";
import { WaveX } from "../wave-lanes-api";
import "./index";

Object.assign(Volume, gain, colors, wave);
App.TimelineSync = { instances: () => [] } as never;
App.registerLayerType({ id: "audio", hasAudio: true, mediaDuration: () => 8 });

/** Returns the waveform of eight seconds of silence with a single beat at 2 s. */
const beat = (): MediaPeaks => {
  // There are 400 values per second, so the beat fills the indices 800 to 819, which is 50 ms from
  // 2 s on.
  const max = new Float32Array(8 * 400).fill(0.7, 2 * 400, 2 * 400 + 20);
  // The same beat at 128 values per second: the indices 256 to 261.
  const peaks = Float32Array.from({ length: 1024 }, (_, i) =>
    Math.floor(i / 128) === 2 && i % 128 < 6 ? 0.7 : 0,
  );
  return { dur: 8, rate: 400, n: max.length, min: max.map((value) => -value), max, peaks, gaps: [] };
};
Media.items.set("m1", { id: "m1", url: "blob:beat" } as never);
// `WaveX.peaks` and the drawing code call this method on `MediaSound`, so both get the beat
// without reading a file.
vi.spyOn(MediaSound, "peaks").mockReturnValue(beat());

/** Returns the first and the last column that have a bright pixel at 30 % of the height. */
function columns(canvas: HTMLCanvasElement): number[] {
  const { width, height } = canvas;
  const row = canvas.getContext("2d")!.getImageData(0, Math.round(height * 0.3), width, 1).data;
  const bright = Array.from({ length: width }, (_, x) => x).filter((x) => row[x * 4 + 2]! > 200);
  return [bright[0]!, bright.at(-1)!];
}

// The last number is the second within the clip. At double speed from 1 s, the beat at 2 s comes
// after (2 - 1) / 2 = 0.5 s. Backwards from 4 s, its end at 2.05 s comes first, after 1.95 s.
test.each<[string, Partial<Layer>, number]>([
  ["as it is", {}, 2],
  ["trimmed at its start", { srcOffset: 1.5 }, 0.5],
  ["at double speed", { speed: 2, srcOffset: 1 }, 0.5],
  ["backwards", { reverse: true, srcOffset: 4 }, 1.95],
])("the beat of a clip stands where it is heard: %s", (_, fields, heard) => {
  const layer = Object.assign(newLayer("L1", "audio", "Tiếng", [0, 0]), { start: 3, dur: 4, ...fields });
  layer.data.mediaId = "m1";
  const bar = document.createElement("canvas");
  Volume.sizeWaveCanvas(bar, 400, 22);
  Volume.drawWave(bar, beat(), layer, 0, 100);
  for (const canvas of [WaveX.canvasOf(layer, 100), bar]) {
    const [first, last] = columns(canvas);
    // At 100 pixels per second this allows an error of 3 pixels, and the beat itself is about 5
    // pixels wide.
    expect(Math.abs(first! / 100 - heard)).toBeLessThan(0.03);
    expect(last! - first!).toBeLessThan(8);
  }
});

test("a button opens the lane of its own row, though another composition has a row of that name", () => {
  const sound = (id: string) => {
    const layer = Object.assign(newLayer(id, "audio", "Tiếng", [0, 0]), { row: "R1" });
    layer.data.mediaId = "m1";
    return layer;
  };
  const [outer, inner] = [sound("L1"), sound("L2")];
  const comps = [outer, inner].map((layer, i) => ({
    comp: { ...defaultComp(), id: `C${i + 1}` },
    layers: [layer],
  }));
  App.project.replace(comps, "C1");
  // The row is built from the second composition, while the first one is open.
  const [row] = Tracks.rows([inner]);
  const open = () => [outer, inner].map(({ wavex }) => Boolean(wavex));
  WaveX.button(row!)!.click();
  expect(open()).toEqual([false, true]);
  WaveX.button(row!)!.click();
  expect(open()).toEqual([false, false]);
});
