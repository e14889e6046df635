import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import { Anim } from "./anim/api";
import { Project } from "./project/api";
import { usersOf } from "./ref-users";
import { passRefsOn, refs, remapRefs, separateKeyIds } from "./refs";
import { clip } from "./test-kit";

beforeEach(() => Project.newProject());

test("references point at the copies, or go when their target was not copied along", () => {
  const layer = clip({
    parent: "L1",
    matte: { src: "L2", mode: "luma" },
    data: { mediaId: "m1", compId: "C2" },
  });
  remapRefs([layer], { layer: (id) => (id === "L1" ? "L7" : null), media: () => "m9" });
  expect(layer).toMatchObject({ parent: "L7", data: { mediaId: "m9", compId: "C2" } });
  expect(layer.matte).toBeUndefined();
});

test("a medium or composition is in use wherever a feature names it", () => {
  const mouths = (layer: Layer) => (layer.data.mouths as string[]) ?? [];
  const remove = refs.add({
    id: "mouths",
    visit: (layer, ref) => mouths(layer).forEach((id) => void ref("media", id)),
  });
  const inner = Project.createComp();
  const layer = Project.withComp(inner, () => clip({ data: { mouths: ["m4"] } }));
  clip({ data: { mediaId: "m1" } });
  expect([usersOf("media", "m4"), usersOf("media", "m5"), usersOf("comp", "m1")]).toEqual([[layer], [], []]);
  remove();
});

test("a copy gets its own blocks, and its keyframes belong to them", () => {
  type Blocks = { blocks: { id: string }[]; keys: Record<string, { mb?: string }[]> };
  const remove = refs.add({
    id: "blocks",
    renew: (layer, renew) => {
      for (const block of (layer as never as Blocks).blocks ?? []) block.id = renew("block", block.id, "mb");
    },
    visit: (layer, ref) => {
      for (const key of Object.values((layer as never as Blocks).keys).flat()) {
        if (key.mb) key.mb = ref("block", key.mb) ?? undefined;
      }
    },
  });
  const source = clip({ blocks: [{ id: "mb1" }] } as never);
  for (const [t, mb] of ["mb1", "elsewhere"].entries())
    Object.assign(Anim.setKey(source, "pos", t, 1), { mb });
  const copy = Project._cloneLayer(source) as never as Blocks;
  expect(copy.blocks[0]?.id).not.toBe("mb1");
  expect(copy.keys.pos?.map((key) => key.mb)).toEqual([copy.blocks[0]?.id, "elsewhere"]);
  remove();
});

test("keyframes of one composition that share an id in an older file are told apart", () => {
  const key = (id: string) => ({ id, t: 0, v: 1 });
  const [a, b] = [
    clip({ keys: { pos: [key("k1a")] } }),
    clip({ keys: { pos: [key("k1a")], scale: [key("k2b")] } }),
  ];
  separateKeyIds(App.project.layers);
  expect([a!.keys.pos?.[0]?.id, b!.keys.scale?.[0]?.id]).toEqual(["k1a", "k2b"]);
  expect(b!.keys.pos?.[0]?.id).not.toBe("k1a");
});

describe("a layer that stands for another", () => {
  const remove: (() => void)[] = [];
  const heard = (layer: Layer) => layer.data as { voice?: string; all?: string[] };
  beforeEach(() => {
    const voice = refs.add({
      id: "voice",
      visit(layer, ref) {
        const data = heard(layer);
        if (data.voice) data.voice = ref("layer", data.voice, "anywhere") ?? undefined;
      },
      spread(layer, more) {
        const data = heard(layer);
        if (data.all) data.all = data.all.flatMap((id) => [id, more(id) ?? []].flat());
      },
    });
    remove.push(voice);
  });
  afterEach(() => remove.splice(0).forEach((undo) => void undo()));

  /** Two layers in the open composition refer to `old`, and one in another composition. */
  function scene() {
    const [old, next] = [clip(), clip()];
    const near = clip({ parent: old.id, matte: { src: old.id, mode: "alpha" }, data: { all: [old.id] } });
    const far = Project.withComp(Project.createComp(), () =>
      clip({ parent: old.id, data: { voice: old.id } }),
    );
    return { old, next, near, far, successors: new Map([[old.id, next.id]]) };
  }

  test("is meant by everything in the project, but is nobody's parent in another composition", () => {
    const { old, next, near, far, successors } = scene();
    passRefsOn(successors, { instead: true });
    expect([near.parent, near.matte?.src, far.data.voice, far.parent]).toEqual([
      next.id,
      next.id,
      next.id,
      old.id,
    ]);
  });

  test("is only added to lists while the other one is there too", () => {
    const { old, next, near, far, successors } = scene();
    passRefsOn(successors);
    expect([near.parent, far.data.voice, near.data.all]).toEqual([old.id, old.id, [old.id, next.id]]);
  });

  test("doesn't become its own parent or matte", () => {
    const { old, next, successors } = scene();
    Object.assign(next, { parent: old.id, matte: { src: old.id, mode: "alpha" } });
    passRefsOn(successors, { instead: true });
    expect([next.parent, next.matte]).toEqual([null, undefined]);
  });
});

test("layers from another project keep their parents and mattes, even if these had an id that a copy gets", () => {
  const [child, parent] = [clip(), clip()];
  Object.assign(child, { parent: parent.id, matte: { src: parent.id, mode: "alpha" } });
  const sources = [parent, child];
  Project.newProject();
  App.project.nextLayerId = Project.idNum(parent.id);
  const copies = Project.copyLayers(sources, { outside: { layer: () => null } });
  expect(copies[1]!.id).toBe(parent.id);
  expect([copies[1]!.parent, copies[1]!.matte?.src]).toEqual([copies[0]!.id, copies[0]!.id]);
});
