import type { Driver } from "./driver";

/** Returns the pixels of a small copy of the viewer's picture, or of an image or video element on the page. */
export const smallPicture = (app: Driver, element?: string): Promise<number[]> =>
  app.eval(async (selector) => {
    const { App } = window;
    await App.FrameStep.settle();
    App.Engine.render();
    const ctx = new OffscreenCanvas(160, 90).getContext("2d")!;
    ctx.imageSmoothingQuality = "high";
    const source = selector ? document.querySelector<HTMLVideoElement>(selector)! : App.Engine.canvas;
    ctx.drawImage(source, 0, 0, 160, 90);
    return [...ctx.getImageData(0, 0, 160, 90).data];
  }, element);

/** Returns the mean difference of two pictures, from 0 to 255. */
export const difference = (a: number[], b: number[]): number =>
  a.reduce((sum, value, i) => sum + Math.abs(value - b[i]!), 0) / a.length;

/** Pictures whose mean difference is smaller look equal. The tolerance covers losses of video encoding. */
export const MAX_INVISIBLE_DIFFERENCE = 1.5;

/** Adds a video element with the film that the open export dialog has written. */
async function showFilm(app: Driver): Promise<void> {
  const name = /"(.+?)"/.exec(await app.text(".export-status"))![1]!;
  await app.eval(async (file) => {
    const directory = await navigator.storage.getDirectory();
    const film = document.createElement("video");
    film.id = "film";
    film.src = URL.createObjectURL(await (await directory.getFileHandle(file)).getFile());
    await new Promise((done, fail) => Object.assign(film, { onloadeddata: done, onerror: fail }));
    document.body.append(film);
  }, name);
}

/**
 * Compares the film that was just exported with the viewer, at `moments` times spread over its length. Returns the
 * mean difference at each time.
 */
export async function filmDifferences(app: Driver, moments: number): Promise<number[]> {
  await showFilm(app);
  const { fps, duration } = await app.eval(() => window.App.project.comp);
  const found: number[] = [];
  for (let i = 0; i < moments; i++) {
    const frame = Math.floor((i / moments) * duration * fps);
    await app.eval(
      async ([shown, between]) => {
        const film = document.querySelector<HTMLVideoElement>("#film")!;
        const ready = new Promise((done) => film.addEventListener("seeked", done, { once: true }));
        film.currentTime = between!;
        window.App.Engine.seek(shown!);
        await ready;
      },
      [frame / fps, (frame + 0.5) / fps],
    );
    found.push(difference(await smallPicture(app), await smallPicture(app, "#film")));
  }
  await app.eval(() => document.querySelector("#film")!.remove());
  return found;
}
