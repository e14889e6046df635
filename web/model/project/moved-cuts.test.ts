import { expect, test } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { clip } from "../test-kit";
import { Project } from "./api";
import { compIn, timeInside } from "./within";

const END = 10;
const FRAME_RATES = [30, 25, 12];
const { timeOfFrame } = util;

/** Creates a generator of random numbers from 0 to `below`. The same seed gives the same numbers. */
function numbers(seed: number): (below: number) => number {
  let state = seed * 2_654_435_761;
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return (state / 2 ** 32) * below;
  };
}

type Numbers = ReturnType<typeof numbers>;

const frameIn = (next: Numbers, from: number, to: number) => util.snapTime(from + next(to - from));

/**
 * Creates a scene with random clips and scenes. With `linked`, some of them are cut or moved by a parent. Returns a
 * clip that shows the scene.
 */
function scene(next: Numbers, name: string, linked: boolean): Layer {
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

function setSpan(part: Layer, start: number, end: number): void {
  part.srcOffset += start - part.start;
  Object.assign(part, { start, dur: end - start });
}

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

test("however a scene is cut and its cuts are moved, the film stays the same", () => {
  for (let seed = 1; seed <= 100; seed++) {
    const next = numbers(seed);
    Project.newProject();
    scene(next, "S", true);
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    const before = film();
    for (let i = 0; i < 6; i++) App.edit("Cắt", () => editCuts(next));
    expect(film(), `seed ${seed}`).toEqual(before);
  }
});

/** Returns the names of all pictures that are seen at a time, at any depth, with the times in their sources. */
const pictures = (layers: readonly Layer[], t: number): string[] =>
  layers
    .filter((layer) => layer.start <= t && t < Project.layerEnd(layer))
    .flatMap((layer) => {
      const inner = compIn(layer);
      return inner
        ? pictures(inner.layers, timeInside([layer], t))
        : `${layer.name} ${(layer.srcOffset + t - layer.start).toFixed(2)}`;
    });

const TIMES = Array.from({ length: END * 10 - 1 }, (_, i) => timeOfFrame(3 * i) + 1e-3);

/**
 * Groups random layers in a part of the scene, or deletes one. Adds the name of the deleted one to that of the part,
 * from which later parts get it.
 */
function editPart(next: Numbers): void {
  const part = parts()[Math.floor(next(parts().length))]!;
  const scenes = [compIn(part)!, ...compIn(part)!.layers.flatMap((layer) => compIn(layer) ?? [])];
  Project.withComp(scenes[Math.floor(next(scenes.length))]!.comp.id, () => {
    const chosen = App.project.layers.filter(() => next(2) < 1);
    if (next(2) < 1) Project.precompose(chosen, "Nhóm");
    else if (chosen[0] && chosen[0].name !== "Nhóm") {
      part.name += ` ${chosen[0].name}`;
      Project.removeLayers([chosen[0].id]);
    }
  });
}

test("when cuts are moved, what was deleted in a part stays away there, and all else is seen as before", () => {
  for (let seed = 1; seed <= 200; seed++) {
    const next = numbers(seed);
    Project.newProject();
    scene(next, "S", false);
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    const before = TIMES.map((t) => pictures(App.project.layers, t));
    for (let i = 0; i < 10; i++) App.edit("Sửa", () => (next(2) < 1 ? editCuts : editPart)(next));
    const expected = TIMES.map((t, i) => {
      const [, ...deleted] = parts()
        .findLast(({ start }) => start <= t)!
        .name.split(" ");
      return before[i]!.filter((name) => !deleted.some((one) => name.startsWith(one))).sort();
    });
    expect(
      TIMES.map((t) => pictures(App.project.layers, t).sort()),
      `seed ${seed}`,
    ).toEqual(expected);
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
      App.edit("Sửa", () => (next(3) < 2 ? editCuts : editPart)(next));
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
