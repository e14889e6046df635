/*
 * Checks which motion, layer and composition ids are stored in layers that were duplicated, pasted
 * or split. The helpers build a hand with one keyframe of the motion `b1`, and a layer that stores
 * this motion with a track pointing to the hand. When both are copied, the copies must refer to
 * each other and no longer to the originals. When only one of them is copied, its connection with
 * the motion must be gone.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import "../../timeline/layer-clipboard";
import ".";

beforeEach(() => Project.newProject());

const key = (id: string): Keyframe => ({ id, t: 0, v: 1, mb: "b1", mo: 0, md: 1 });
/**
 * The track contains ids but no property or rest value, because these tests compare references and
 * not movement.
 */
const owner = (c: string, l: string): Partial<Layer> => ({
  mblk: [{ id: "b1" }],
  mstr: { tr: [{ c, l, blk: "b1" }] },
});
const keyOf = (layer: Layer | undefined) => layer!.keys.rotation![0]!;

test("a character copied with its motion has a motion of its own", () => {
  const hand = clip({ keys: { rotation: [key("k1")] } });
  const body = clip(owner("C1", hand.id));
  const [copy, arm] = Project.duplicateAll([body, hand]);
  const block = copy!.mblk![0]!.id;
  expect(block).not.toBe("b1");
  // The composition isn't duplicated here, so `c` stays the same while the ids of the layer and
  // the motion are replaced.
  expect(copy!.mstr).toEqual({ tr: [{ c: "C1", l: arm!.id, blk: block }] });
  expect(keyOf(arm)).toMatchObject({ mb: block, mo: 0 });
  expect([keyOf(arm).id === "k1", keyOf(hand).mb, body.mblk]).toEqual([false, "b1", [{ id: "b1" }]]);
});

test("pasted elsewhere, the motion moves what was pasted there", () => {
  const hand = clip({ keys: { rotation: [key("k1")] } });
  App.LayerClip.copy([hand, clip(owner("C1", hand.id))]);
  const other = Project.createComp();
  Project.openComp(other);
  const [arm, body] = App.LayerClip.paste();
  expect(body!.mstr!.tr).toEqual([{ c: other, l: arm!.id, blk: body!.mblk![0]!.id }]);
});

test("keyframes without their owner are free, and an owner without its keyframes has no motion", () => {
  const hand = clip({ keys: { rotation: [key("k1")] } });
  const body = clip(owner("C1", hand.id));
  // `toEqual` also fails if `md` is left over. `mo` has to stay, because keyframes without it are
  // rounded to whole frames.
  expect(keyOf(Project.duplicate(hand))).toEqual({ id: expect.any(String), t: 0, v: 1, mo: 0 });
  // Empty lists aren't enough: the properties themselves must be deleted.
  expect(Project.duplicate(body)).not.toHaveProperty("mblk");
  expect(Project.duplicate(body)).not.toHaveProperty("mstr");
});

test("keyframes between frames stay there when they are pasted without their motion", () => {
  const t = 1.013;
  const hand = clip({ keys: { rotation: [{ ...key("k1"), t }] } });
  App.LayerClip.copy([hand]);
  // At 30 frames per second, for example, 1.013 s is frame 30.39, so rounding would change `t`.
  expect(keyOf(App.LayerClip.paste({ original: true })[0])).toMatchObject({ t, v: 1 });
});

test("both parts of a split character move by themselves, and a third clip of it keeps its keyframes", () => {
  const compId = Project.createComp({ name: "Nhân vật" });
  const hand = Project.withComp(compId, () => clip({ dur: 9, keys: { rotation: [key("k1")] } }));
  const host = clip({ type: "comp", dur: 9, data: { compId }, ...owner(compId, hand.id) });
  clip({ type: "comp", start: 20, data: { compId } });
  App.Tracks.normalizeAll();
  const parts = [host, Project.split(host, 5)!];
  const inner = parts.map(({ data }) => Project.getCompData(data.compId)!);
  for (const [i, part] of parts.entries()) {
    const [arm] = inner[i]!.layers;
    const [block] = part.mblk!;
    expect(part.mstr!.tr).toEqual([{ c: inner[i]!.comp.id, l: arm!.id, blk: block!.id }]);
    expect(keyOf(arm).mb).toBe(block!.id);
  }
  const ids = [keyOf(hand), ...inner.map(({ layers }) => keyOf(layers[0]))].map(({ id, mb }) => [id, mb]);
  // Three keyframes with two ids each give 6 different values only if neither part shares a
  // keyframe or motion with the composition that the third clip shows.
  expect(new Set(ids.flat()).size).toBe(6);
});

test("a clip that shares the motion of another, cut in two, gets one for each character of its own", () => {
  const compId = Project.createComp({ name: "Nhân vật" });
  const hand = Project.withComp(compId, () => clip({ dur: 9, keys: { rotation: [key("k1")] } }));
  // Only this clip stores the motion. `other` has no `mblk`, so its pieces must get copies of the
  // motion from here.
  clip({ type: "comp", dur: 9, data: { compId }, ...owner(compId, hand.id) });
  const other = clip({ type: "comp", start: 20, dur: 9, data: { compId } });
  App.Tracks.normalizeAll();
  const pieces = [other, Project.split(other, 25)!];
  const arms = pieces.map(({ data }) => Project.getCompData(data.compId)!.layers[0]!);
  const blocks = pieces.map(({ mblk, mstr }) => [mblk![0]!.id, mstr!.tr![0]!.l]);
  expect(arms.map((arm) => [keyOf(arm).mb, arm.id])).toEqual(blocks);
  // The 4 values are two motion ids and two layer ids, so the pieces share neither. The uncut
  // clip's keyframe stays in `b1`.
  expect([new Set(blocks.flat()).size, keyOf(hand).mb]).toEqual([4, "b1"]);
});
