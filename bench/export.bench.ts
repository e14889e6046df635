/*
 * Compares the video export with the bare encoder, so that the goals depend on the speed of the
 * machine and not on fixed times. While the module loads, it draws a detailed picture, exports a
 * moving film of it, imports that film as the material to export again, and times the encoder
 * alone. The last benchmark adds its layers to the same open project, so the first one measures
 * the simple film only if it runs before that.
 */
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/exporters";
import songUrl from "../tests/media/song.mp3?url";
import { App } from "../web/core/app";
import type { ExportContext } from "../web/core/defs";
import { PictureEncoder } from "../web/exporters/video/pictures";
import { defaultComp } from "../web/model/comp";
import type { Bench } from "./bench";

const FRAMES = 60;
const comp = { ...defaultComp(), id: "C1", width: 1920, height: 1080, fps: 30, duration: FRAMES / 30 };
const context: ExportContext = { comp, options: { noAudio: true }, onProgress() {}, signal: null };

App.project.replace([{ comp, layers: [] }], "C1");
App.Engine.start();

function newCanvas(): [HTMLCanvasElement, CanvasRenderingContext2D] {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width: comp.width, height: comp.height });
  return [canvas, canvas.getContext("2d", { alpha: false })!];
}

/** A picture with so much detail that it takes encoders long. */
const [canvas, ctx] = newCanvas();
// The steps of 331 and 197 pixels wrap at the edges and scatter the rectangles over the frame. The
// colours change with each one, which leaves few even areas.
for (let i = 0; i < 4000; i++) {
  ctx.fillStyle = `hsl(${i * 137} 70% ${20 + (i % 60)}%)`;
  ctx.fillRect((i * 331) % comp.width, (i * 197) % comp.height, 60, 40);
}

const bitrate = App.VideoExportBitrate({}, comp);
/**
 * Both the encoder alone and its `PictureEncoder` depend on this configuration, so it is awaited
 * before anything is timed.
 */
const config = (await App.VideoExportWC.config(comp.width, comp.height, comp.fps, bitrate, false))!;

/** Encodes the same number of pictures as the export does, without rendering them. */
async function encodeAlone(): Promise<void> {
  const encoder = new PictureEncoder(config, comp.fps, () => {}, console.error);
  for (let i = 0; i < FRAMES; i++) {
    // The picture shifts by 4 pixels to the right and 1 down each time, so the last of the 60 lies
    // at (236, 59) and no two pictures are equal.
    encoder.nextCanvas().drawImage(canvas, i * 4, i);
    encoder.encode(i);
    // Waiting here in each round keeps the loop from handing over pictures without regard to the
    // encoder's queue.
    await encoder.waitForRoom();
  }
  await encoder.flush();
  encoder.close();
}

const exportFilm = () => App.reg.exporters.get("video")!.run(context);

/** Opens a project with a video that the program itself has made, and a line of text above the video. */
async function openFilm(): Promise<void> {
  const source = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
  const [picture] = await App.Media.importFiles([new File([source!], "nen.png", { type: "image/png" })]);
  const still = App.Project.addLayer("image", { mediaId: picture.id });
  // The two keys move the picture during the whole 2 seconds, so the film made from it has motion
  // to decode.
  App.Anim.setKey(still, "pos", 0, [960, 540]);
  App.Anim.setKey(still, "pos", 2, [1200, 640]);
  const { blob } = await exportFilm();
  const [film] = await App.Media.importFiles([new File([blob!], "phim.mp4", { type: "video/mp4" })]);
  // The film is finished by now, so the still picture can go. Only the film and the text are left
  // to be exported.
  App.project.layers.length = 0;
  App.Project.addLayer("video", { mediaId: film.id });
  App.Project.addLayer("text", { text: "KIVREL" });
}
await openFilm();

const song = new File([await (await fetch(songUrl)).blob()], "nhạc.mp3", { type: "audio/mpeg" });

/** Adds what people typically export: a second video in a corner, and a sound. */
async function addMore(): Promise<void> {
  const { layers } = App.project;
  // The preparation can run many times on the same project. The sound is added last, so finding
  // one means that everything is there, and the layers don't pile up.
  if (layers.some(({ type }) => type === "audio")) return;
  const { mediaId } = layers.find(({ type }) => type === "video")!.data;
  Object.assign(App.Project.addLayer("video", { mediaId }), { scale: [40, 40], pos: [1400, 760] });
  const [sound] = await App.Media.importFiles([song]);
  App.Project.addLayer("audio", { mediaId: sound.id });
  // Sets the length to 2 seconds again, whatever adding the layers did to it, to keep 60 frames at
  // 30 per second.
  App.project.comp.duration = comp.duration;
}

/**
 * The goals below are multiples of this time: if the encoder needs 1000 ms, the simple film may
 * take 1300 ms and the fuller one 2000 ms.
 */
const alone = await medianOf(encodeAlone);

async function medianOf(run: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let i = 0; i < 5; i++) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  // Takes the middle one of five sorted times, so a single slow run has no effect: 900, 910, 920,
  // 930 and 2000 give 920.
  return times.sort((a, b) => a - b)[2];
}

export default [
  {
    name: "A film of 60 frames in full HD, against its encoder alone",
    goal: 1.3 * alone,
    run: exportFilm,
  },
  { name: "Its encoder alone", run: encodeAlone },
  {
    name: "A film of as many frames with two films, a title and a sound",
    goal: 2 * alone,
    prepare: addMore,
    // The empty options replace `noAudio: true`, so the sound is part of this export.
    run: () => App.reg.exporters.get("video")!.run({ ...context, options: {} }),
  },
] satisfies Bench[];
