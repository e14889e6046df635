/*
 * Checks how loud layers are, where the volume line lies on a clip, and how waveform colours are
 * chosen. Gains are followed from a single layer with fades, keyframes or an expression up to
 * layers inside nested compositions. The functions are put on the shared API objects by hand, so
 * the timeline decorations and project listeners of the plugin's index are not set up.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { FrameStep } from "../../../engine/frame-step/api";
import "../../../engine/renderer";
import { Renderer } from "../../../engine/renderer/api";
import { sources } from "../../../exporters/sound/sources";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import { Volume } from "../volume-api";
import { colors } from "./colors";
import { gain } from "./gain";

// The functions call each other through Volume, for example gainOf calls Volume.at, so they must
// be assigned before any test runs.
Object.assign(Volume, colors, gain);
Object.assign(FrameStep, sources);
App.Engine.pause = vi.fn();

beforeEach(() => Project.newProject());

const song = (fields: Partial<Layer> = {}) => clip({ type: "audio", start: 0, dur: 4, ...fields });

// The last row multiplies both effects: at 3.5 s, 0.5 s of the 2 s fade-out are left, which gives
// 0.25, and a volume of 200 % doubles it to 0.5. A volume that is not a number counts as 100 %.
test.each<[string, Partial<Layer>, number, number]>([
  ["the volume", { volume: 50 }, 1, 0.5],
  ["at most four times", { volume: 500 }, 1, 4],
  ["a volume that is none", { volume: Number.NaN }, 1, 1],
  ["no volume at all", { volume: undefined }, 1, 1],
  ["fading in", { fadeIn: 2 }, 0.5, 0.25],
  ["fading out, louder", { fadeOut: 2, volume: 200 }, 3.5, 0.5],
])("the gain of a layer: %s", (_, fields, t, expected) => {
  expect(Volume.gainOf(song(fields), t)).toBeCloseTo(expected, 9);
});

test("an expression of a nested sound sees the layers around it, whatever composition is open", () => {
  const inner = Project.createComp({ name: "Trong" });
  const layer = Project.withComp(inner, () => song({ expr: { volume: { on: true, text: "" } } }));
  // The stub answers 40 only while the nested composition is the current one, which shows where
  // the expression is evaluated.
  App.Anim.exprEval = () => (Renderer.curComp().name === "Trong" ? 40 : 100);
  expect(Volume.at(layer, 1)).toBe(40);
  expect(Renderer.curComp()).toBe(App.project.comp);
});

test("keyframes and expressions count", () => {
  const layer = song();
  for (const [t, v] of [
    [0, 100],
    [2, 0],
  ] as const)
    App.Anim.setInterp(App.Anim.setKey(layer, "volume", t, v), "linear");
  expect(Volume.at(layer, 0.5)).toBeCloseTo(75);
  App.Anim.exprEval = () => 30;
  layer.expr = { volume: { on: true } };
  // The expression wins over the keyframes, which would give 75 here.
  expect(Volume.at(layer, 0.5)).toBe(30);
  // The stub sits on the shared App object, so remove it before the following tests.
  App.Anim.exprEval = undefined;
});

test("compositions around a layer act on it, each at its own time; muting any of them silences it", () => {
  const id = Project.createComp();
  const inner = Project.withComp(id, () => song({ volume: 50, fadeIn: 2 }));
  const other = song();
  const host = clip({ type: "comp", start: 3, srcOffset: 1, dur: 4, fadeIn: 2, data: { compId: id } });
  // At 4 s, the outer clip's fade-in is at 50 %. The inner clip has played for two seconds, so its own fade-in is
  // complete.
  expect([Volume.gainAtLayer(inner, 4), Volume.gainAtLayer(other, 4)]).toEqual([0.25, 1]);
  host.muted = true;
  expect(Volume.gainAtLayer(inner, 4)).toBe(0);
  // A layer that isn't found in the project is its own whole chain, so the muted clip has no
  // effect on it.
  expect(Volume.gainAtLayer({ ...inner, id: "elsewhere" }, 2)).toBe(0.5);
});

test("a volume finds its height and back", () => {
  // A height of 106 leaves 100 pixels between the margins of 3. Normal volume takes 70 % of them,
  // so its line is at 3 + 30 = 33.
  expect([0, 100, 400].map((volume) => Math.round(Volume.yFromVol(volume, 106)))).toEqual([103, 33, 3]);
  for (const volume of [0, 40, 100, 250, 400]) {
    expect(Volume.volFromY(Volume.yFromVol(volume, 106), 106)).toBe(volume);
  }
});

// Short hex digits are doubled, alpha is dropped, and 0.5 becomes 127.5, rounded to 128. Colour
// names are not understood.
test.each([
  ["#fff", [255, 255, 255]],
  ["#20304A", [32, 48, 74]],
  ["RGBA(1, 2, 3, 0.5)", [1, 2, 3]],
  ["color(srgb 1 0.5 0)", [255, 128, 0]],
  ["white", null],
  ["", null],
])("the colour %j", (text, expected) => expect(Volume.parseCssColor(text)).toEqual(expected));

test("waves stand out from light and dark bars", () => {
  // The brightness is about 0.87 for the first colour and 0.23 for the second, with the limit at
  // 0.62. An unreadable colour counts as 0 and therefore as dark.
  expect(["#ffe066", "#204060", "?"].map((back) => Volume.waveColors(back).darkBar)).toEqual([
    false,
    true,
    true,
  ]);
});
