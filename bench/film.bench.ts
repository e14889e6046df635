/*
 * Times the opening, saving and drawing of a real project file in the fully started program.
 * Everything happens in order while the module loads: the page gets its root element, the program
 * starts, and the film is opened once, because the size and the duration are read from it.
 */
import { App } from "../web/core/app";
import type { Bench } from "./bench";
import filmUrl from "./short-film.kivrel?url";

/**
 * An animated film of seven seconds with a rigged figure that is used twice, masks, colour corrections, a whiteboard
 * hand, clips and a song.
 */
const film = new File([await (await fetch(filmUrl)).blob()], "phim.kivrel");

const root = document.createElement("div");
root.id = "app";
document.body.append(root);
// Imported only here, after the `app` element is in the page.
await import("../web/boot");
while (!App.ready) await new Promise((next) => setTimeout(next, 50));
const open = () => App.ProjectFile.openFile(film);
await open();

const { width, height, duration } = App.project.comp;
const canvas = document.createElement("canvas");
Object.assign(canvas, { width, height });
const ctx = canvas.getContext("2d")!;
let t = 0;

export default [
  { name: "Opening a short animated film", prepare: () => void App.Project.newProject(), run: open },
  {
    name: "Saving it after a change of one drawing",
    prepare() {
      const drawing = App.Project.allLayers().find(({ type }) => type === "drawing")!;
      App.Draw.pixelsChanged(drawing);
    },
    run: () => App.ProjectFile.buildPackage(),
  },
  {
    name: "The next frame of it",
    goal: 33,
    run() {
      // Wraps at the end of the film, so the time stays below its duration.
      t = (t + 1 / 30) % duration;
      App.Renderer.render(ctx, t);
      ctx.getImageData(0, 0, 1, 1);
    },
  },
] satisfies Bench[];
