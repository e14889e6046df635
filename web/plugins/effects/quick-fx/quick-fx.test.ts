/*
 * Checks that recipes turn into the right keyframes and that packs are read and built correctly.
 * Effects are applied to layers of a new project and the keys read back through `written`;
 * `parsePack` and `buildPack` are fed with plain objects. Unless a test passes a duration, the
 * expected times follow from 0.6 s, not from the duration that the effect states.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { states } from "../../../engine/renderer/state";
import { Project } from "../../../model/project/api";
import { clip, toast } from "../../../model/test-kit";
import { UI } from "../../../ui/api";
import type { QuickEffect } from "../quick-fx-api";
import { applying } from "./apply";
import { buildPack, packs as files, parsePack } from "./packs";
import { builtinPack, samplePack } from "./ready-made";

const { Anim, History } = App;
Object.assign(UI, { toast });
Object.assign(Renderer, states, { request() {} });
const { applyEffect } = applying;
/**
 * Taken by position, so the first two built-in effects must stay pop-in and shake.
 */
const [popIn, shake] = builtinPack().effects as [QuickEffect, QuickEffect];

const round = (v: number) => Math.round(v * 1e4) / 1e4;
const written = (layer: Layer, prop: string) =>
  Anim.sorted(layer, prop).map(({ t, v }) => [round(t), Array.isArray(v) ? v.map(round) : round(v)]);

beforeEach(() => {
  Project.newProject();
  App.state.time = 5;
  toast.mockClear();
});

test("a burst of keys around the layer's own values, in one step that goes as a whole", () => {
  const layer = clip({ start: 2, dur: 6, scale: [50, 50] });
  // This key lies 0.01 s after the effect's last one, at 2 + 0.6 = 2.6 s. It is missing from the
  // values expected below, but has to return with the undo.
  Anim.setKey(layer, "scale", 2.61, [50, 50]);
  const before = written(layer, "scale");
  expect(applyEffect(popIn, { layer })).toEqual({ keys: 5, props: 2, t0: 2, dur: 0.6 });
  expect(written(layer, "scale").map(([, v]) => v)).toEqual([
    [0, 0],
    [57.5, 57.5],
    [50, 50],
  ]);
  // 0.55 × 0.6 s after the start is 2.33 s, which ends up on the nearest thirtieth of a second,
  // 70/30.
  expect(written(layer, "opacity")).toEqual([
    [2, 0],
    [2.3333, 100],
  ]);
  expect(toast).toHaveBeenCalledWith('Đã áp "Nảy bật vào": 5 keyframe / 2 thuộc tính', "ok");
  History.undo();
  expect(written(App.project.layers[0]!, "scale")).toEqual(before);
});

test("half the intensity moves half as far; shapes too; seconds count from the start", () => {
  const layer = clip({ dur: 10, pos: [960, 540] });
  applyEffect(shake, { layer, intensity: 50 });
  // Half of -14 is -7, so 960 becomes 953. The place 0.15 × 0.6 s = 0.09 s becomes 0.1 s, counted
  // from the playhead at 5 s.
  expect(written(layer, "pos")[1]).toEqual([5.1, [953, 540]]);
  const tilt = samplePack().effects[2]!;
  applyEffect(tilt, { layer, intensity: 50 });
  expect(written(layer, "distort")[1]).toEqual([5.3333, [0, 0, 0.09, 0.03, 0.08, -0.02, -0.02, 0.01]]);
  // A place above 1 means seconds, not a fraction of the duration, so the key is expected at 2 s.
  const late = { ...tilt, recipe: { tracks: { opacity: [{ at: 2, v: 30 }] } } };
  applyEffect(late, { layer, anchor: "out", duration: 20 });
  expect(written(layer, "opacity")).toEqual([[2, 30]]);
});

const pack = (effects: unknown[], more: object = {}) => ({
  format: "SVLEffectPack",
  packId: "p1",
  effects,
  ...more,
});

test("recipes as earlier versions stored them: places called otherwise, shapes without all their numbers", () => {
  const layer = clip({ dur: 10 });
  const recipe = {
    tracks: { opacity: [{ t: 0.5, v: 40 }], scale: [{ v: [50] }], distort: [{ at: 1, v: [0.2] }] },
  };
  applyEffect({ ...popIn, recipe: recipe as never }, { layer });
  expect(written(layer, "opacity")).toEqual([[0.3, 40]]);
  // Missing components are filled in: the second one of the scale with 100, those of the
  // distortion below with 0.
  expect(written(layer, "scale")).toEqual([[0, [50, 100]]]);
  expect(written(layer, "distort")).toEqual([[0.6, [0.2, 0, 0, 0, 0, 0, 0, 0]]]);
});

test("a pack from a stranger: fresh ids, defaults for what is no number, nothing beyond the layer's properties", () => {
  // The third effect comes from `JSON.parse` because `__proto__` in an object literal would set
  // the prototype instead of making a property.
  const read = parsePack(
    pack([
      { name: "Rung mạnh", intensity: "x", duration: 0, anchor: "?" },
      {
        id: "other:x",
        recipe: {
          tracks: {
            opacity: [
              { at: "?", v: { add: Number.NaN } },
              { t: 0.5, v: ["a", 2] },
            ],
          },
        },
      },
      JSON.parse(
        '{"name": "!", "recipe": {"tracks": {"__proto__": [{"v": 1}], "constructor": [{"v": 1}], "lạ": [{"v": 1}]}}}',
      ),
    ]),
  );
  // A foreign prefix gives way to the pack's own id. A name without letters, such as "!", falls
  // back to the effect's position, here fx3.
  expect(read.effects.map(({ id }) => id)).toEqual(["p1:rung-manh", "p1:x", "p1:fx3"]);
  expect(read.effects[0]).toMatchObject({
    intensity: 1,
    duration: 0.6,
    anchor: "playhead",
    recipe: { tracks: {} },
  });
  expect(read.effects[1]!.recipe.tracks.opacity).toEqual([
    { at: 0, v: {} },
    { at: 0.5, v: [0, 2] },
  ]);
  const layer = clip({ dur: 9 });
  const keys = JSON.stringify(layer.keys);
  // The one track left is "lạ", which is no property of the layer, so nothing may be written.
  applyEffect(read.effects[2]!, { layer });
  expect(JSON.stringify(layer.keys)).toBe(keys);
});

test("older packs name their effects otherwise; others are refused with the reason", () => {
  const twins = parsePack(pack([], { presets: [{ name: "A" }, { name: "a" }] }));
  expect(twins.effects.map(({ id }) => id)).toEqual(["p1:a", "p1:a-2"]);
  expect(() => parsePack(pack([]))).toThrow("Gói không có hiệu ứng nào");
  expect(() => parsePack({ effects: [{}] })).toThrow("Không phải tệp gói hiệu ứng");
});

test("a built pack keeps the id of its effects' only pack; names become plain letters", () => {
  const packs = [
    parsePack(pack([{ name: "A" }, { name: "B" }])),
    parsePack(pack([{ name: "C" }], { packId: "p2" })),
  ];
  const ids = packs.flatMap(({ effects }) => effects.map(({ id }) => id));
  // The first two ids both belong to p1. With the third, from p2, there is no single source and
  // the id comes from the name.
  expect(buildPack(packs, { ids: ids.slice(0, 2), packName: "Gói A" }).packId).toBe("p1");
  expect(buildPack(packs, { ids, packName: "Gói A" })).toMatchObject({
    packId: "goi-a",
    effects: { length: 3 },
  });
  expect(["Gói hiệu ứng của tôi", " Đẹp! ", "…"].map(files.slugify)).toEqual([
    "goi-hieu-ung-cua-toi",
    "dep",
    "goi-hieu-ung",
  ]);
});
