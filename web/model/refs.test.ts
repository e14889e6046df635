import { beforeEach, expect, test } from "vitest";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import { Anim } from "./anim/api";
import { Project } from "./project/api";
import { usersOf } from "./ref-users";
import { refs, remapRefs, separateKeyIds } from "./refs";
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
