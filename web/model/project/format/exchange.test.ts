import { expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { displaySwitches } from "../../layer";
import { clip } from "../../test-kit";
import { Project } from "../api";

/** Returns a function that produces random numbers from 0 to 1. The same seed produces the same numbers. */
function randomOf(seed: number): () => number {
  let n = seed;
  return () => {
    n = (Math.imul(n ^ (n >>> 15), 0x2c1b3c6d) + 0x9e3779b9) >>> 0;
    return (n >>> 4) / 2 ** 28;
  };
}

/** Makes one random change of the document, as deep inside its objects as any feature does. */
function change(random: () => number): void {
  const { project } = App;
  const below = (limit: number) => Math.floor(random() * limit);
  const some = <T>(list: readonly T[]): T | undefined => list[below(list.length)];
  const layer = some(project.layers);
  const other = some(project.layers);
  const own = layer as (Layer & { own?: { list: unknown[] } }) | undefined;
  const changes: (() => unknown)[] = [
    () =>
      clip({ pos: [below(9), 0], keys: { pos: [{ id: `k${below(99)}`, t: 1, v: [0, below(9)] }] } as never }),
    () => clip({ type: "comp", data: { compId: Project.createComp({ name: `${below(99)}` }) } }),
    () => layer && Project.removeLayers([layer.id]),
    () => layer && (layer.pos[0] = below(99)),
    () => layer?.keys["pos"]?.push({ id: `k${below(99)}`, t: below(9), v: [0, 0] } as never),
    () => own && (own.own ??= { list: [] }).list.push({ deep: [below(9)] }),
    () => own?.own?.list.pop(),
    () => layer && (layer.parent = other === layer ? null : other?.id),
    () => layer && Project.moveLayer(layer.id, below(9)),
    () => layer && (layer.rt = { ...layer.rt }),
    () => layer && Project.duplicate(layer),
    () => Project.setComp({ width: 100 + below(99) }),
    () => Project.openComp(some([...project.comps.keys()])!),
    () => Project.removeComp(some([...project.comps.keys()])!),
    () => {
      const hidden = some([...project.comps.values()])?.layers[0];
      if (hidden) hidden.opacity = below(99);
    },
    () => layer && (layer.expanded = !layer.expanded),
  ];
  some(changes)!();
}

const documentNow = () => {
  const { openId, nav, rootId, comps } = App.project;
  return JSON.stringify({ openId, nav, rootId, comps: [...comps.values()] }, (key, value) =>
    ["rt", "expanded", "shyHide"].includes(key) ? undefined : value,
  );
};
const runtimes = () => new Map(Project.allLayers().map(({ id, rt }) => [id, rt]));

test("whatever was changed between, undo gives exactly the document that was there, and keeps what is as it was", () => {
  for (let seed = 1; seed <= 20; seed++) {
    const random = randomOf(seed);
    Project.newProject();
    const moments = Array.from({ length: 25 }, () => {
      for (let i = random() * 4; i > 0; i--) App.edit("", () => change(random));
      return { snapshot: Project.snapshot(), text: documentNow(), runtimes: runtimes() };
    });
    for (let i = 0; i < 40; i++) {
      const { snapshot, text, runtimes: parts } = moments[Math.floor(random() * moments.length)]!;
      // Changes that bypass the undo history must be reverted too.
      for (let i = random() * 3; i > 1; i--) change(random);
      const before = new Map(
        Project.allLayers().map((layer) => [layer.id, [layer, JSON.stringify({ ...layer, rt: 0 })]]),
      );
      Project.restore(snapshot);
      expect(documentNow(), `seed ${seed}`).toBe(text);
      expect(runtimes()).toEqual(parts);
      for (const layer of Project.allLayers()) {
        expect(layer.rt).toBe(parts.get(layer.id));
        const [was, read] = before.get(layer.id) ?? [];
        // Caches and drags notice a changed layer because it is another object.
        if (was && read !== JSON.stringify({ ...layer, rt: 0 })) expect(layer).not.toBe(was);
      }
    }
  }
});

test("layers and compositions that an undone edit left alone stay the same objects", () => {
  Project.newProject();
  const [moved, still] = [clip(), clip()];
  const inner = Project.createComp();
  const before = Project.snapshot();
  const { layers, comps } = App.project;
  const nested = comps.get(inner);
  moved.pos[0]++;
  Project.restore(before);
  expect(App.project.layers[0]).not.toBe(moved);
  expect([App.project.layers[1], comps.get(inner)]).toEqual([still, nested]);
  expect(App.project.layers[1] === still && comps.get(inner) === nested).toBe(true);
  // Drags that hold the old list notice the change because the list is another array.
  expect(App.project.layers).not.toBe(layers);
});

test("a display switch that a feature adds later is no part of the document either, and undo leaves it alone", () => {
  Project.newProject();
  const layer = clip({ name: "trước" });
  displaySwitches.add("opened" as never);
  const before = Project.snapshot();
  Object.assign(layer, { opened: true });
  expect(Project.snapshot().equals(before)).toBe(true);
  layer.name = "sau";
  Project.restore(before);
  expect(App.project.layers[0]).toMatchObject({ name: "trước", opened: true });
  displaySwitches.delete("opened" as never);
});
