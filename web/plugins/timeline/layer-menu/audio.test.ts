import { expect, test } from "vitest";
import { App } from "../../../core/app";
import { Media } from "../../../engine/media/api";
import { Project } from "../../../model/project/api";
import { clip, toast } from "../../../model/test-kit";
import { extractFromMedia, extractSelected } from "./audio";

App.UI.toast = toast;
for (const [id, kind] of [
  ["video", "video"],
  ["audio", "audio"],
] as const)
  App.registerLayerType({ id, label: id, mediaKind: kind, hasAudio: true });

/** Selects a clip of a film in a new project. */
function selectFilm(audioTrack: boolean, reverse = false) {
  Project.newProject();
  const item = { id: "m1", kind: "video", name: "phim", audioTrack } as never;
  Media.items.set("m1", item);
  const film = clip({ type: "video", data: { mediaId: "m1" }, ...(reverse && { reverse }) });
  App.setSelection([film.id]);
  return { film, item };
}

test("a film without sound gets no sound layer, and stays as it was", () => {
  const { film, item } = selectFilm(false);
  expect([extractSelected(), extractFromMedia(item), film.muted]).toEqual([[], null, false]);
  expect(App.project.layers).toEqual([film]);
});

test("whoever takes the sound out of a reversed film learns why it is silent", () => {
  const { film } = selectFilm(true, true);
  const [sound] = extractSelected();
  expect([sound!.reverse, film.muted]).toEqual([true, true]);
  expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("Phát ngược"), "warn");
});

test("the sound of a film in a cut scene grows again with the film when the cut is moved", () => {
  selectFilm(true);
  const host = App.edit("Gộp", () => Project.precompose([...App.project.layers]))!;
  App.edit("Chia", () => Project.split(host, 1));
  Project.withComp(host.data.compId!, () => {
    App.setSelection(App.project.layers.map(({ id }) => id));
    extractSelected();
  });
  App.edit("Kéo", () => Object.assign(host, { dur: 2 }));
  expect(Project.getCompData(host.data.compId)!.layers.map(({ dur }) => dur)).toEqual([2, 2]);
});
