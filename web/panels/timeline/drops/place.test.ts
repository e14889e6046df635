import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { MediaItem } from "../../../core/records";
import type { MediaKind } from "../../../model/media-item";
import { clip, items } from "../../../model/test-kit";
import { placeMedia } from "./place";

function item(id: string, kind: MediaKind, duration: number): MediaItem {
  const made = { id, name: id, kind, duration, size: 1, width: 8, height: 8 };
  items.set(id, made);
  return made;
}

beforeEach(() => {
  App.Project.newProject();
  for (const id of ["video", "audio"] as const) {
    App.registerLayerType({
      id,
      label: id,
      mediaKind: id,
      create(layer, { mediaId }) {
        layer.name = mediaId as string;
        layer.dur = items.get(mediaId as string)!.duration;
      },
    });
  }
  clip({ name: "t", row: "R1", start: 0, dur: 1 });
  App.Tracks.normalize();
});

const placed = () => App.project.layers.map(({ name, row, start }) => [name, row, Math.round(start * 30)]);

test("films follow each other on one row, from frame to frame", () => {
  const films = ["a", "b", "c"].map((id) => item(id, "video", 1.01));
  const added = placeMedia(films, { t: 2, snap: null, kind: "new", above: "R1" });
  expect(placed()).toEqual([
    ["a", "R2", 60],
    ["b", "R2", 90],
    ["c", "R2", 120],
    ["t", "R1", 0],
  ]);
  expect(App.state.selection).toEqual(added.map(({ id }) => id));
  expect(App.History.undoStack.map(({ label }) => label)).toEqual(["Thêm 3 mục"]);
});

test("sounds begin together, each on a row above the one before", () => {
  const sounds = ["a", "b"].map((id) => item(id, "audio", 3));
  const target = { t: 2, snap: null, kind: "new", above: "__bottom" } as const;
  const starts = () => placed().map(([name, , start]) => `${name} ${start}`);
  placeMedia(sounds, target);
  expect(starts()).toEqual(["t 0", "b 60", "a 60"]);
  App.project.layers.length = 0;
  placeMedia(sounds, target);
  expect(starts()).toEqual(["b 0", "a 0"]);
});
