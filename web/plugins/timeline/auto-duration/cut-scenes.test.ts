import { expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { frameIn, type Numbers, numbers, setSpan } from "../../../model/project/test-kit";
import { compIn, timeInside } from "../../../model/project/within";
import { clip, toast } from "../../../model/test-kit";
import "../../../ui/icons";
import ".";

App.Renderer.request = vi.fn();
App.UI.toast = toast;

const END = 10;
const ADDED = "thêm";
const BACKGROUND = "nền";

/** Creates a scene with random clips and one to three backgrounds that follow each other. */
function scene(next: Numbers): Layer {
  const compId = Project.createComp();
  Project.withComp(compId, () => {
    for (const name of ["a", "b"]) {
      const start = next(2) < 1 ? 0 : frameIn(next, 0, 8);
      clip({ name, type: "image", start, dur: next(2) < 1 ? END - start : frameIn(next, 0.4, END - start) });
    }
    const changes = [1, 2].map(() => frameIn(next, 0.3, END - 0.3)).slice(Math.floor(next(3)));
    const edges = [0, ...changes.sort((a, b) => a - b), END];
    for (const [i, start] of edges.slice(0, -1).entries())
      clip({ name: BACKGROUND, type: "solid", start, dur: edges[i + 1]! - start });
  });
  return clip({ type: "comp", dur: END, data: { compId } });
}

const parts = () => App.project.layers.toSorted((a, b) => a.start - b.start);

/** Cuts a random part of the scene, moves a cut, or deletes a part whose time the one before it takes over. */
function editCuts(next: Numbers): void {
  const i = Math.floor(next(parts().length));
  const [part, neighbour] = parts().slice(i) as [Layer, Layer?];
  const end = Project.layerEnd(neighbour ?? part);
  if (end < part.start + 0.5) return;
  const cut = frameIn(next, part.start + 0.1, end - 0.1);
  if (!neighbour || next(3) < 1) return void Project.split(part, cut);
  const isDeleted = next(4) < 1;
  setSpan(part, part.start, isDeleted ? end : cut);
  if (isDeleted) Project.removeLayers([neighbour.id]);
  else setSpan(neighbour, cut, end);
}

/**
 * Adds a clip to a random part of the scene, which often lasts longer than the part, or deletes such a clip. Or groups or
 * cuts layers of the part.
 */
function editPart(next: Numbers): void {
  const part = parts()[Math.floor(next(parts().length))]!;
  Project.withComp(compIn(part)!.comp.id, () => {
    const added = App.project.layers.find(({ name }) => name.startsWith(ADDED));
    const chosen = App.project.layers.filter(({ name }) => !name.startsWith(ADDED) && next(2) < 1);
    const kind = next(6);
    if (kind < 1) {
      if (chosen.length) Project.precompose(chosen, "Nhóm");
    } else if (kind < 2) {
      const time = frameIn(next, part.srcOffset, part.srcOffset + part.dur);
      for (const layer of chosen) Project.split(layer, time);
    } else if (added && next(2) < 1) Project.removeLayers([added.id]);
    else {
      const start = frameIn(next, part.srcOffset, part.srcOffset + part.dur);
      clip({ name: ADDED, type: next(4) < 1 ? "solid" : "text", start, dur: frameIn(next, 2, 9) });
    }
  });
}

/**
 * Returns the names of the layers that are seen at a time, also inside groups, without those that `editPart` added.
 * Backgrounds have the same name, because they become longer with such clips, and then replace each other.
 */
const seenAt = (layers: readonly Layer[], time: number): string[] =>
  layers
    .filter((layer) => layer.start <= time && time < Project.layerEnd(layer) && !layer.name.startsWith(ADDED))
    .flatMap((layer) => {
      const inner = compIn(layer);
      if (inner) return seenAt(inner.layers, timeInside([layer], time));
      return layer.name.startsWith(BACKGROUND) ? BACKGROUND : layer.name;
    });

test("a cut scene always has a background, whatever is added to its parts and however its cuts are moved", () => {
  const film = () =>
    Array.from({ length: END * 10 - 1 }, (_, i) => {
      const names = new Set(seenAt(App.project.layers, i / 10 + 0.02));
      return `${i}: ${[...names].sort().join(", ")}`;
    });
  for (let seed = 1; seed <= 300; seed++) {
    const next = numbers(seed);
    Project.newProject();
    App.edit("Cảnh", () => {
      scene(next);
      App.Tracks.normalizeAll();
    });
    const before = film();
    App.edit("Cắt", () => Project.split(parts()[0]!, frameIn(next, 0.1, END - 0.1)));
    for (let i = 0; i < 15; i++) App.edit("Sửa", () => (next(2) < 1 ? editCuts : editPart)(next));
    expect(film(), `seed ${seed}`).toEqual(before);
  }
});
