import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { clip } from "../test-kit";
import { Project } from "./api";
import { frameIn, type Numbers, nest, numbers, setSpan } from "./test-kit";
import { compIn, timeInside } from "./within";

beforeEach(() => Project.newProject());

const END = 10;
const FRAME_RATES = [30, 25, 12];
const { timeOfFrame } = util;
/** The longest frame of all scenes. */
const FRAME = 1 / Math.min(...FRAME_RATES);

/** Ids of the compositions that `scene` has finished. */
let finished: string[] = [];

/**
 * Creates a scene with random clips and scenes. Some scenes inside it are shown by several clips. With `linked`, some
 * clips are cut or moved by a parent. Returns a clip that shows the scene.
 */
function scene(next: Numbers, name: string, linked: boolean): Layer {
  if (name.length < 2) finished = [];
  const uncut = finished.filter((id) => !Project.getCompData(id)!.comp.cut);
  const known = next(2) < 1 ? uncut[Math.floor(next(uncut.length))] : undefined;
  if (known) return clip({ type: "comp", name, data: { compId: known }, dur: END });
  const compId = Project.createComp({ name, fps: FRAME_RATES[Math.floor(next(FRAME_RATES.length))]! });
  Project.withComp(compId, () => {
    for (let i = 0; i < 2 + next(5); i++) {
      const isScene = next(4) < 1 && name.length < 3;
      const layer = isScene ? scene(next, name + i, linked) : clip({ name: name + i, type: "image" });
      const start = next(3) < 1 ? 0 : frameIn(next, 0, 8);
      const others = App.project.layers.filter((one) => one !== layer);
      Object.assign(layer, { start, dur: frameIn(next, 0.4, END - start), srcOffset: isScene ? 1 : 0 });
      if (!linked) continue;
      if (next(4) < 1 && others.length) layer.parent = others[Math.floor(next(others.length))]!.id;
      if (next(4) < 1) Project.split(layer, frameIn(next, start, Project.layerEnd(layer)));
    }
  });
  finished.push(compId);
  return clip({ type: "comp", name, data: { compId }, dur: END });
}

/** Describes what the layers show at a time: names, parents and times in the source, from the top. */
const picture = (layers: readonly Layer[], t: number): string =>
  layers
    .filter((layer) => layer.start <= t && t < Project.layerEnd(layer))
    .map((layer) => {
      const inner = compIn(layer);
      const parent = layers.find(({ id }) => id === layer.parent)?.name;
      const shown = inner
        ? picture(inner.layers, timeInside([layer], t))
        : (layer.srcOffset + t - layer.start).toFixed(2);
      return `${layer.name}<${parent}(${shown})`;
    })
    .join(" ");

const film = () =>
  Array.from({ length: END * 30 - 1 }, (_, frame) => picture(App.project.layers, timeOfFrame(frame) + 1e-3));

const parts = () => App.project.layers.toSorted((a, b) => a.start - b.start);

/** Cuts a part of the scene, moves a cut, or deletes a part whose neighbour then takes over its time. */
function editCuts(next: Numbers): void {
  const all = parts();
  const i = Math.floor(next(all.length - 1));
  const [one, other] = [all[i]!, all[i + 1]];
  const end = Project.layerEnd(other ?? one);
  if (end < one.start + 0.5) return;
  const kind = other ? next(4) : 0;
  if (kind < 2) Project.split(one, frameIn(next, one.start, Project.layerEnd(one)));
  else if (kind < 3) {
    const cut = frameIn(next, one.start + 0.1, end - 0.1);
    setSpan(one, one.start, cut);
    setSpan(other!, cut, end);
  } else {
    const [kept, gone] = next(2) < 1 ? [one, other!] : [other!, one];
    const { start } = one;
    Project.removeLayers([gone.id]);
    setSpan(kept, start, end);
  }
}

/** Returns the composition that a random part of the scene shows, or one that is nested in it. */
function sceneInPart(next: Numbers): string {
  const part = parts()[Math.floor(next(parts().length))]!;
  const scenes = [compIn(part)!, ...compIn(part)!.layers.flatMap((layer) => compIn(layer) ?? [])];
  return scenes[Math.floor(next(scenes.length))]!.comp.id;
}

/** Cuts a random layer inside a part of the scene, preferably one that shows a scene itself. */
function cutInPart(next: Numbers): void {
  Project.withComp(sceneInPart(next), () => {
    const { layers } = App.project;
    const scenes = layers.filter(compIn);
    const all = scenes.length && next(4) < 3 ? scenes : layers;
    const layer = all[Math.floor(next(all.length))];
    if (layer) Project.split(layer, frameIn(next, layer.start, Project.layerEnd(layer)));
  });
}

test("however a scene is cut and its cuts are moved, the film stays the same", () => {
  for (let seed = 1; seed <= 100; seed++) {
    const next = numbers(seed);
    Project.newProject();
    scene(next, "S", true);
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    const before = film();
    for (let i = 0; i < 8; i++) App.edit("Cắt", () => (next(4) < 1 ? cutInPart : editCuts)(next));
    expect(film(), `seed ${seed}`).toEqual(before);
  }
});

/** Calls `describe` for all layers that are seen at a time, at any depth, with the names of the scenes around them. */
const eachSeen = (
  layers: readonly Layer[],
  t: number,
  describe: (layer: Layer, path: string, t: number) => string[],
  path = "",
): string[] =>
  layers
    .filter((layer) => layer.start <= t && t < Project.layerEnd(layer))
    .flatMap((layer) => {
      const inside = layer.name === "Nhóm" ? path : `${path}${layer.name}/`;
      const inner = compIn(layer)?.layers ?? [];
      return [...describe(layer, path, t), ...eachSeen(inner, timeInside([layer], t), describe, inside)];
    });

const TIMES = Array.from({ length: END * 10 - 1 }, (_, i) => timeOfFrame(3 * i) + 1e-3);

/** Returns the pictures that are seen at a time, with the times in their sources. */
const pictures = (time: number): string[] =>
  eachSeen(App.project.layers, time, (layer, path, t) =>
    compIn(layer) ? [] : [`${path}${layer.name} ${(layer.srcOffset + t - layer.start).toFixed(2)}`],
  ).sort();

/** Returns what was deleted from the scenes that are seen at a time. `editPart` adds it to the names of the scenes. */
const deletedAt = (time: number): string[] =>
  eachSeen(App.project.layers, time, (layer, path) => {
    const [, ...deleted] = compIn(layer)?.comp.name.split(" ") ?? [];
    return deleted.map((name) => `${layer.name === "Nhóm" ? path : `${path}${layer.name}/`}${name}`);
  });

/**
 * Groups random layers in a part of the scene, or deletes one. Adds the name of the deleted one to that of its
 * composition, from which copies get it.
 */
function editPart(next: Numbers): void {
  Project.withComp(sceneInPart(next), () => {
    const chosen = App.project.layers.filter(() => next(2) < 1);
    if (next(2) < 1) Project.precompose(chosen, "Nhóm");
    // The other parts of a cut clip have the same name, but aren't deleted.
    else if (chosen[0] && chosen[0].name !== "Nhóm" && !chosen[0].pieceOf) {
      App.project.comp.name += ` ${chosen[0].name}`;
      Project.removeLayers([chosen[0].id]);
    }
  });
}

const randomEdit = (next: Numbers) =>
  [editCuts, editCuts, editPart, editPart, cutInPart][Math.floor(next(5))]!;

test("when cuts are moved, what was deleted in a scene stays away there, and all else is seen as before", () => {
  for (let seed = 1; seed <= 200; seed++) {
    const next = numbers(seed);
    Project.newProject();
    scene(next, "S", false);
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    const before = TIMES.map(pictures);
    for (let i = 0; i < 10; i++) App.edit("Sửa", () => randomEdit(next)(next));
    const expected = TIMES.map((t, i) => {
      const deleted = deletedAt(t);
      return before[i]!.filter((name) => !deleted.some((one) => name.startsWith(one)));
    });
    expect(TIMES.map(pictures), `seed ${seed}`).toEqual(expected);
  }
});

test("a scene that was cut and emptied inside one part comes back whole in the other part", () => {
  for (let seed = 1; seed <= 100; seed++) {
    const next = numbers(seed);
    Project.newProject();
    const first = scene(next, "S", false);
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    const before = film();
    const second = App.edit("Cắt", () => Project.split(first, frameIn(next, 1, 5)))!;
    const { comp, layers } = compIn(second)!;
    Project.withComp(comp.id, () => {
      for (const clip of layers.filter(compIn)) {
        const end = App.edit("Cắt", () =>
          Project.split(clip, frameIn(next, clip.start, Project.layerEnd(clip))),
        );
        for (const half of end ? [clip, end] : []) App.edit("Xóa", () => void (compIn(half)!.layers = []));
      }
    });
    App.edit("Xóa", () => Project.removeLayers([second.id]));
    App.edit("Kéo", () => void (first.dur = END));
    expect(film(), `seed ${seed}`).toEqual(before);
  }
});

test("a clip that was cut inside the scene stays cut there, if the scene is cut at the same time", () => {
  const compId = Project.createComp({ name: "S", fps: 30 });
  Project.withComp(compId, () => clip({ name: "A", dur: END }));
  const first = clip({ type: "comp", name: "S", data: { compId }, dur: END });
  const before = film();
  App.edit("Cắt", () => Project.split(first, 8));
  App.edit("Cắt", () => Project.withComp(compId, () => Project.split(App.project.layers[0]!, 5)));
  const second = App.edit("Cắt", () => Project.split(first, 5))!;
  App.edit("Dời", () => {
    setSpan(first, 0, 7);
    setSpan(second, 7, 8);
  });
  expect(film()).toEqual(before);
});

test("parts of a scene only share compositions that no cut goes through, however the cuts are moved", () => {
  for (let seed = 1; seed <= 200; seed++) {
    const next = numbers(seed);
    Project.newProject();
    const whole = compIn(scene(next, "S", false))!;
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    const scenes = whole.layers.filter(compIn).map((layer) => ({ ...layer }));
    const cuts = new Set<number>();
    for (let i = 0; i < 10; i++) {
      App.edit("Sửa", () => editCuts(next));
      for (const { start } of parts()) cuts.add(start);
    }
    const wholes = Project.allComps().flatMap(({ comp }) => comp.cut?.whole ?? []);
    expect(wholes.every((id) => Project.getCompData(id)!.comp.hidden)).toBe(true);
    for (const [i, part] of parts().slice(1).entries()) {
      const isCutNow = ({ start, dur }: Layer) =>
        start < part.start - FRAME && part.start + FRAME < start + dur;
      const [ids, idsBefore] = [part, parts()[i]!].map((one) =>
        compIn(one)!
          .layers.filter((layer) => compIn(layer) && isCutNow(layer))
          .map(({ data }) => data.compId),
      );
      expect(
        ids!.filter((id) => idsBefore!.includes(id)),
        `seed ${seed}`,
      ).toEqual([]);
    }
    const isCut = ({ start, dur }: Layer) =>
      [...cuts].some((cut) => start < cut + FRAME && cut - FRAME < start + dur);
    for (const { name, data } of scenes.filter((one) => !isCut(one))) {
      const same = parts().flatMap((part) => compIn(part)!.layers.filter((one) => one.name === name));
      expect(new Set(same.map((one) => one.data.compId)), `seed ${seed}`).toEqual(new Set([data.compId]));
    }
  }
});

test("undo and redo restore the whole document, with the copies from which cut scenes grow", () => {
  const saved = () => ({ ...Project.toJSON(), savedAt: "" });
  for (let seed = 1; seed <= 40; seed++) {
    const next = numbers(seed);
    Project.newProject();
    scene(next, "S", false);
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    App.History.clear();
    const states = [saved()];
    for (let i = 0; i < 10; i++) {
      const steps = App.History.undoStack.length;
      App.edit("Sửa", () => randomEdit(next)(next));
      if (App.History.undoStack.length > steps) states.push(saved());
    }
    for (const state of states.slice(0, -1).reverse()) {
      App.History.undo();
      expect(saved(), `seed ${seed}`).toEqual(state);
    }
    for (const state of states.slice(1)) {
      App.History.redo();
      expect(saved(), `seed ${seed}`).toEqual(state);
    }
  }
});

/** Creates a scene of three pictures or scenes, one after the other. Returns a clip that shows it. */
function sequence(next: Numbers, depth: number): Layer {
  const edges = [0, frameIn(next, 1, 4), frameIn(next, 5, 9), END];
  return nest("Cảnh", () => {
    for (const [i, start] of edges.slice(0, -1).entries()) {
      const shot = depth && next(3) < 2 ? sequence(next, depth - 1) : clip({ type: "image" });
      Object.assign(shot, { name: `${depth}${i}`, start, srcOffset: start, dur: edges[i + 1]! - start });
    }
  });
}

test("an edit in one part of a cut scene changes no other part, however deep it is and however cuts were moved", () => {
  for (let seed = 1; seed <= 150; seed++) {
    const next = numbers(seed);
    Project.newProject();
    sequence(next, 2);
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    for (let i = 0; i < 6; i++) App.edit("Sửa", () => editCuts(next));
    const part = parts()[Math.floor(next(parts().length))]!;
    const seen = eachSeen([part], part.start + part.dur / 2, ({ id }) => [id]).slice(1);
    const id = seen[Math.floor(next(seen.length))]!;
    const isElsewhere = (_: string, frame: number) =>
      timeOfFrame(frame) < part.start - FRAME || timeOfFrame(frame) > Project.layerEnd(part) + FRAME;
    const before = film().filter(isElsewhere);
    App.edit("Xóa", () => Project.withComp(Project.compIdOf(id)!, () => Project.removeLayers([id])));
    expect(film().filter(isElsewhere), `seed ${seed}`).toEqual(before);
  }
});
