import { expect, test } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { clip } from "../test-kit";
import { Project } from "./api";
import { compOf, frameIn, type Numbers, nest, numbers, setSpan } from "./test-kit";

const END = 10;
const MOMENT = 1e-3;

interface Span {
  name: string;
  start: number;
  end: number;
}

/** A part of a cut scene, and the layers that it would contain if cuts took nothing from it. */
interface Part {
  clip: Layer;
  scene: Span[];
}

const isSeen = ({ start, end }: Span, time: number) => start <= time + MOMENT && time + MOMENT < end;
const spanOf = (layer: Layer): Span => ({
  name: layer.name,
  start: layer.start,
  end: Project.layerEnd(layer),
});

/** Cuts a random part, moves a cut, or deletes a part whose time its neighbour then takes over. */
function editCuts(parts: Part[], next: Numbers): Part[] {
  const i = Math.floor(next(parts.length));
  const [part, neighbour] = parts.slice(i) as [Part, Part?];
  const { start } = part.clip;
  const end = Project.layerEnd((neighbour ?? part).clip);
  const cut = frameIn(next, start + 0.1, end - 0.1);
  if (end < start + 0.5) return parts;
  if (!neighbour || next(3) < 1) {
    const second = Project.split(part.clip, cut);
    return second ? parts.toSpliced(i + 1, 0, { clip: second, scene: structuredClone(part.scene) }) : parts;
  }
  if (next(4) < 3) {
    setSpan(part.clip, start, cut);
    setSpan(neighbour.clip, cut, end);
    return parts;
  }
  const [kept, gone] = next(2) < 1 ? [part, neighbour] : [neighbour, part];
  Project.removeLayers([gone.clip.id]);
  setSpan(kept.clip, start, end);
  return parts.filter((one) => one !== gone);
}

/** Adds a clip to a random part of the scene, right above the background, or deletes or shortens one that is seen in this part. */
function editPart(parts: Part[], next: Numbers): void {
  const { clip: part, scene } = parts[Math.floor(next(parts.length))]!;
  const time = frameIn(next, part.start, Project.layerEnd(part) - 0.04);
  Project.withComp(part.data.compId!, () => {
    const seen = App.project.layers.filter((layer) => layer.name !== "nền" && isSeen(spanOf(layer), time));
    const layer = seen[Math.floor(next(seen.length * 2))];
    if (!layer) {
      const added = clip({ name: `thêm ${next(1)}`, start: time, dur: frameIn(next, 0.1, END - time) });
      const others = App.project.layers.filter((one) => one !== added);
      App.project.layers = others.toSpliced(-1, 0, added);
      return void scene.splice(-1, 0, spanOf(added));
    }
    const span = scene.find(({ name }) => name === layer.name)!;
    if (next(2) < 1 || time < layer.start + 0.1) {
      Project.removeLayers([layer.id]);
      scene.splice(scene.indexOf(span), 1);
    } else {
      layer.dur = time - layer.start;
      span.end = time;
    }
  });
}

test("each part of a cut scene shows what it would show if cuts took nothing from it", () => {
  for (let seed = 1; seed <= 200; seed++) {
    const next = numbers(seed);
    Project.newProject();
    const host = nest("Cảnh", () => {
      for (const name of ["a", "b", "c"]) {
        const start = next(2) < 1 ? 0 : frameIn(next, 0, 8);
        clip({ name, start, dur: next(2) < 1 ? END - start : frameIn(next, 0.4, END - start) });
      }
      clip({ name: "nền", dur: END });
    });
    App.edit("Hàng", () => App.Tracks.normalizeAll());
    let parts: Part[] = [{ clip: host, scene: compOf(host).layers.map(spanOf) }];
    for (let i = 0; i < 10; i++)
      App.edit("Sửa", () => {
        if (next(2) < 1) parts = editCuts(parts, next);
        else editPart(parts, next);
      });
    for (const { clip: part, scene } of parts)
      for (let time = part.start + 0.02; time < Project.layerEnd(part); time += 0.1) {
        const names = (spans: Span[]) => spans.filter((span) => isSeen(span, time)).map(({ name }) => name);
        expect(names(compOf(part).layers.map(spanOf)), `seed ${seed}, ${time} s`).toEqual(names(scene));
      }
  }
});
