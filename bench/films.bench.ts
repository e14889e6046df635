/*
 * Times the export of films in several containers and the preview under a dragged playhead. The
 * module first encodes a film with the browser's own encoder and repackages it into other
 * containers, while the WebM film is encoded separately. The level MP4 is the yardstick: its
 * export time sets the goal for the others, so it has none itself.
 */
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/exporters";
import {
  BufferTarget,
  EncodedPacket,
  EncodedVideoPacketSource,
  MkvOutputFormat,
  MovOutputFormat,
  Mp4OutputFormat,
  Output,
  type OutputFormat,
  WebMOutputFormat,
} from "mediabunny";
import { remux } from "../tests/remux";
import { App } from "../web/core/app";
import { beginFrame, memoryHolders } from "../web/core/memory";
import { previewAt, requestPreview } from "../web/engine/previews";
import { defaultComp } from "../web/model/comp";
import type { Bench } from "./bench";

const FRAMES = 60;
const comp = { ...defaultComp(), id: "C1", width: 1920, height: 1080, fps: 30, duration: FRAMES / 30 };

App.project.replace([{ comp, layers: [] }], "C1");
App.Engine.start();

/** Returns a video with moving pictures, encoded with the given codec by the browser. */
async function film(codec: string, kind: "avc" | "vp9", format: OutputFormat): Promise<Blob> {
  const output = new Output({ format, target: new BufferTarget() });
  const pictures = new EncodedVideoPacketSource(kind);
  output.addVideoTrack(pictures);
  await output.start();
  // The encoder doesn't wait for its callback, while adding a packet is asynchronous. The chain
  // adds the packets one after another in the order in which they arrive.
  let written = Promise.resolve();
  const encoder = new VideoEncoder({
    output: (chunk, meta) => {
      const packet = EncodedPacket.fromEncodedChunk(chunk);
      written = written.then(() => pictures.add(packet, meta));
    },
    error: console.error,
  });
  encoder.configure({
    codec,
    width: 1920,
    height: 1080,
    bitrate: 12e6,
    framerate: 30,
    avc: { format: "avc" },
  });
  const canvas = new OffscreenCanvas(1920, 1080);
  const ctx = canvas.getContext("2d")!;
  for (let i = 0; i < FRAMES; i++) {
    for (let j = 0; j < 400; j++) {
      ctx.fillStyle = `hsl(${j * 137} 70% ${20 + (j % 60)}%)`;
      // Everything moves 9 pixels to the right and 5 down per picture and wraps at the edges, so
      // each picture differs from the last.
      ctx.fillRect((j * 331 + i * 9) % 1920, (j * 197 + i * 5) % 1080, 90, 60);
    }
    // Timestamps are in microseconds: picture 1 has 33333.
    const frame = new VideoFrame(canvas, { timestamp: Math.round((i * 1e6) / 30) });
    // Pictures 0 and 30 are keyframes, at 0 and 1 second. `dragOn` relies on this distance.
    encoder.encode(frame, { keyFrame: i % 30 === 0 });
    // Frees the picture's memory at once; the encoder holds its own reference.
    frame.close();
  }
  // The order matters: the flush delivers the last chunks, `written` then waits until they are
  // added, and only after that can the file be completed.
  await encoder.flush();
  await written;
  await output.finalize();
  return new Blob([output.target.buffer!]);
}

const level = await film("avc1.640028", "avc", new Mp4OutputFormat());
/**
 * Stays valid to the end, because both the repackaging and the preview benchmark read the film
 * through it.
 */
const url = URL.createObjectURL(level);

const films: [string, Blob][] = [
  ["level MP4", level],
  ["turned MP4", await remux(url, { format: new Mp4OutputFormat(), rotation: 90 })],
  ["MP4 in fragments", await remux(url, { format: new Mp4OutputFormat({ fastStart: "fragmented" }) })],
  ["MOV", await remux(url, { format: new MovOutputFormat() })],
  ["MKV", await remux(url, { format: new MkvOutputFormat() })],
  ["WebM", await film("vp09.00.40.08", "vp9", new WebMOutputFormat())],
];

async function open(file: Blob): Promise<void> {
  // Removes the film of the benchmark before, so only one is exported.
  App.project.layers.length = 0;
  const [item] = await App.Media.importFiles([new File([file], "phim.mp4")]);
  // Importing scales a portrait video down to fit the frame. At 100 % the scaling isn't measured.
  App.Project.addLayer("video", { mediaId: item.id }).scale = [100, 100];
}

const exportFilm = () =>
  App.reg.exporters.get("video")!.run({ comp, options: { noAudio: true }, onProgress() {}, signal: null });

async function timeOf(file: Blob): Promise<number> {
  await open(file);
  // An untimed first export, so that the goal reflects a repeated run.
  await exportFilm();
  const start = performance.now();
  await exportFilm();
  return performance.now() - start;
}
/**
 * If the level film takes 1000 ms, each of the others may take 1500 ms.
 */
const goal = 1.5 * (await timeOf(level));

let time = 0.4;

/**
 * Jumps between two times that belong to different keyframes of the video, so that no decoded picture can be reused.
 */
async function dragOn(): Promise<void> {
  // Alternates between 0.4 and 1.4 seconds, which lie on either side of the keyframe at 1 second.
  time = 1.8 - time;
  requestPreview(films, url, time);
  // The timer gives the browser a turn between checks, without which the decoding could never
  // deliver its picture.
  while (!previewAt(url, time)) await new Promise((next) => setTimeout(next));
}

export default [
  ...films.map(([name, file]) => ({
    name: `Two seconds of full HD out of a ${name}`,
    goal: file === level ? undefined : goal,
    prepare: () => open(file),
    run: exportFilm,
  })),
  {
    name: "The next picture of a film under a dragged playhead",
    goal: 100,
    prepare() {
      // Previews that the last frame has shown are never freed. A new frame releases them.
      beginFrame();
      memoryHolders.get("glimpses")!.free!(false);
    },
    run: dragOn,
  },
] satisfies Bench[];
