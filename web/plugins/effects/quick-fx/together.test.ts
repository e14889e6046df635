/*
 * Checks how quick effects behave when several are applied to one layer, which keyframes a later
 * effect removes, and what the layer's own values are afterwards. The tests build a clip,
 * optionally give it keyframes through `keyed`, and run effects through `apply`, which goes to
 * `applying.applyEffect`. They then read the result back from the layer, either as sampled values
 * or as the list of remaining keyframes. The order of the `apply` calls matters, because a later
 * effect may replace an earlier one.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import { at, type Pair } from "../../../core/geometry";
import type { Layer, PropValue } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { states } from "../../../engine/renderer/state";
import type { Interpolation } from "../../../model/layer";
import { Project, reframed } from "../../../model/project/api";
import { changeAll } from "../../../model/project/standing";
import { clip, toast } from "../../../model/test-kit";
import { UI } from "../../../ui/api";
import "../distort/drawing";
import type { EffectAnchor, QuickEffect, RecipeKey } from "../quick-fx-api";
import { applying } from "./apply";
import { builtinPack, samplePack } from "./ready-made";

const { Anim } = App;
Object.assign(UI, { toast });
// `request` does nothing here, so edits can ask for a new frame without anything being drawn.
Object.assign(Renderer, states, { request() {} });

const effect = (name: string, anchor: EffectAnchor, tracks: Record<string, RecipeKey[]>): QuickEffect => {
  const [popIn] = builtinPack().effects;
  return { ...popIn!, id: name, name, anchor, recipe: { tracks } };
};
const fadeOut = effect("fade-out", "out", {
  opacity: [
    { at: 0, v: "current" },
    { at: 1, v: 0 },
  ],
});
const ready = [...builtinPack().effects, ...samplePack().effects];
/**
 * Matches the end of the id, so tests can use short names. An id without a match gives `fadeOut`.
 */
const named = (id: string) => ready.find((one) => one.id.endsWith(id)) ?? fadeOut;

/**
 * The clips cover the seconds 2 to 8, and the times in the tests below rely on this.
 */
const [START, DURATION] = [2, 6];
const PROPS = ["pos", "scale", "rotation", "opacity", "distort", "warp"];
/**
 * Numbers and pairs both become flat lists, a missing value counts as 0, and rounding to two
 * decimals hides small interpolation errors.
 */
const seen = (layer: Layer, t: number) =>
  PROPS.map((prop) => [Anim.valueRaw(layer, prop, t) ?? 0].flat().map((v) => Math.round(v * 100) / 100));
/**
 * Returns the start and end that the effect really got, which can differ from the requested `t`.
 */
const apply = (layer: Layer, id: string, t: number) => {
  const { t0, dur } = applying.applyEffect(named(id), { layer, t0: t })!;
  return [t0, t0 + dur] as const;
};

function keyed(layer: Layer, mode: Interpolation, values: Record<string, [t: number, v: PropValue][]>): void {
  for (const [prop, keys] of Object.entries(values)) {
    for (const [t, v] of keys) Anim.setInterp(Anim.setKey(layer, prop, t, v), mode);
  }
}

beforeEach(() => Project.newProject());

test.each<[string, (layer: Layer) => void]>([
  [
    "with values of its own",
    (layer) => Object.assign(layer, { pos: [300, 200], scale: [50, 70], opacity: 80 }),
  ],
  [
    "in motion",
    (layer) =>
      keyed(layer, "linear", {
        pos: [
          [2, [0, 0]],
          [8, [600, 300]],
        ],
        scale: [
          [2, [100, 100]],
          [8, [50, 50]],
        ],
        // The layer becomes visible only after its entrance has begun.
        opacity: [
          [2, 0],
          [2.2, 100],
        ],
      }),
  ],
  [
    "that jumps",
    (layer) =>
      keyed(layer, "hold", {
        pos: [
          [2, [0, 0]],
          [5, [600, 300]],
        ],
      }),
  ],
])("outside of any two effects a layer %s is as it was", (_, prepare) => {
  for (const first of ready) {
    for (const second of ready) {
      // The second effect starts shortly after the first, then before it, and finally both are
      // requested close to the clip's end at 8.
      for (const [a, b] of [
        [2, 2.3],
        [4.3, 4],
        [7.9, 7.8],
      ] as const) {
        // `beforeEach` runs once per kind of layer, so each combination needs its own empty
        // project.
        Project.newProject();
        const [layer, before] = [
          clip({ start: START, dur: DURATION }),
          clip({ start: START, dur: DURATION }),
        ];
        for (const one of [layer, before]) prepare(one);
        const spans = [apply(layer, first.id, a), apply(layer, second.id, b)];
        for (let t = START; t < START + DURATION; t += 0.2) {
          // Skips the effects themselves. The margin leaves room for the holding keyframe that
          // `holdUntil` can add one frame before an effect.
          if (spans.some(([from, to]) => t > from - 0.05 && t < to + 0.05)) continue;
          expect(seen(layer, t), `${first.name}, ${second.name} at ${t}`).toEqual(seen(before, t));
        }
      }
    }
  }
});

const valuesOf = (layer: Layer, prop: string) => Anim.sorted(layer, prop).map(({ v }) => v);

// The numbers are keyframes left per property. For example, `pop-in` and one `fade-out` have two
// opacity keyframes each, so 4 means that the second `fade-out` replaced the first.
test.each([
  ["pop-in pop-in", { scale: 3, pos: 0, opacity: 2 }],
  ["pop-in slide-in", { scale: 0, pos: 2, opacity: 2 }],
  ["pop-in fade-out fade-out", { scale: 3, opacity: 4 }],
  ["slide-in shake", { pos: 7, rotation: 5, opacity: 2 }],
])("an entrance takes the place of the one before, an exit that of an exit: %s", (names, counts) => {
  const layer = clip({ start: START, dur: DURATION });
  for (const name of names.split(" ")) apply(layer, name, START);
  for (const [prop, count] of Object.entries(counts)) expect(valuesOf(layer, prop), prop).toHaveLength(count);
});

test("the user's keyframe under an effect comes back with its mode when another entrance takes the place", () => {
  const layer = clip({ start: START, dur: DURATION, pos: [0, 0] });
  const own = { pos: [[2, [10, 20]] as [number, PropValue], [5, [90, 20]] as [number, PropValue]] };
  keyed(layer, "hold", own);
  apply(layer, "slide-in", START);
  // The first keyframe of the effect lands on the user's keyframe at 2, whose data `put` keeps in
  // `fx.own`. The second returns to the user's value [10, 20].
  expect(valuesOf(layer, "pos")).toEqual([
    [10, 100],
    [10, 20],
    [90, 20],
  ]);
  apply(layer, "pop-in", START);
  expect(Anim.sorted(layer, "pos").map((key) => [key.t, key.v, Anim.interpOf(key)])).toEqual(
    own.pos.map(([t, v]) => [t, v, "hold"]),
  );
});

test("it comes back where it belongs on a layer that has got a parent since", () => {
  const layer = clip({ start: START, dur: DURATION, pos: [0, 0] });
  keyed(layer, "linear", { pos: [[2, [10, 20]]] });
  apply(layer, "slide-in", START);
  // As a matrix this maps [10, 20] to x = 0 · 10 - 2 · 20 + 5 = -35 and y = 2 · 10 + 0 · 20 + 0 =
  // 20.
  const frame = [0, 2, -2, 0, 5, 0] as const;
  changeAll(layer, "pos", (pos) => at(frame, pos as Pair));
  // The user's keyframe is at this point only saved within the effect, so it must be converted
  // too, or it would come back as [10, 20].
  reframed.each((one) => one.run(layer, [...frame]));
  apply(layer, "pop-in", START);
  expect(valuesOf(layer, "pos")).toEqual([[-35, 20]]);
});

test("what was set beside an effect stays when it goes", () => {
  const layer = clip({ start: START, dur: DURATION });
  apply(layer, "pop-in", START);
  // The last keyframe of the entrance holds the layer's own scale. Changing this keyframe changes the layer.
  Anim.setKey(layer, "scale", 2.6, [70, 70]);
  apply(layer, "slide-in", START);
  // No scale keyframes remain, so the changed value has moved to the layer itself.
  expect([layer.scale, valuesOf(layer, "scale")]).toEqual([[70, 70], []]);
  apply(layer, "pop-in", START);
  Anim.setKey(layer, "scale", 6, [90, 90]);
  apply(layer, "slide-in", START);
  // With another keyframe at 6 the scale is still animated, so [70, 70] stays as a keyframe and
  // the change towards [90, 90] is kept.
  expect(valuesOf(layer, "scale")).toEqual([
    [70, 70],
    [90, 90],
  ]);
});

test.each([
  ["pop-in", { start: 0, dur: 8 }],
  ["fade-out", { dur: 9 }],
])("where a clip with %s has become longer, that is at its new edge only", (id, longer) => {
  const layer = clip({ start: START, dur: DURATION });
  apply(layer, id, START);
  // Moves one edge of the clip: the start from 2 to 0 for the entrance, or the end from 8 to 11
  // for the exit. The old and new effect no longer overlap, so the replacement depends on `edge`.
  Object.assign(layer, longer);
  const [from, to] = apply(layer, id, START);
  const isInside = Anim.sorted(layer, "opacity").map(({ t }) => t > from - 0.05 && t < to + 0.05);
  // Exactly two entries also prove that the keyframes at the old edge are gone.
  expect(isInside).toEqual([true, true]);
});

test("up to an effect that jumps off the later piece of a cut clip stays as it is", () => {
  const layer = clip({ start: START, dur: DURATION });
  apply(layer, "pop-in", START);
  Object.assign(layer, { start: 4, dur: 4 });
  const jump = effect("jump", "playhead", {
    scale: [
      { at: 0, v: { mul: 1.5 } },
      { at: 1, v: "current" },
    ],
  });
  applying.applyEffect(jump, { layer, t0: 6 });
  // The entrance ended at 2.6, before the piece begins. Without a holding keyframe just before 6,
  // the scale would already rise from there towards 150 and not be 100 at 5 and 5.9.
  expect([5, 5.9, 6, 7].map((t) => Anim.valueRaw(layer, "scale", t))).toEqual(
    [100, 100, 150, 100].map((v) => [v, v]),
  );
});

test("an effect that is wanted where the clip isn't shown lies within the clip", () => {
  const layer = clip({ start: START, dur: DURATION });
  const ranges = [1, 7.8, 8, 30].map((t) => apply(layer, "rung-lac", t)[0]);
  // A time before the clip becomes its start, and 7.8 is still inside and stays. The clip is over
  // at 8, so 8 and 30 both give 7.4.
  expect(ranges).toEqual([START, 7.8, 7.4, 7.4]);
});
