/*
 * Times the drawing and the export of a street in which jointed figures walk, each a nested
 * composition of 16 full-frame parts. While the module loads, it draws two figures, makes copies
 * of them from image files, and draws the background sheets. The scenes then combine these shared
 * pieces in a new `street` composition and are opened through `openOnce`, so benchmarks in a row
 * with the same scene keep its caches. The goal for exporting two characters comes from an export
 * of the empty street on the same machine.
 */
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import "../web/exporters";
import "../web/panels";
import "../web/plugins/effects/grade";
import { App } from "../web/core/app";
import { penOf } from "../web/core/bitmap";
import type { ExportContext } from "../web/core/defs";
import type { CompData, Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";
import { detailedLayers, drawNextFrame, drawNextReducedFrame, HEIGHT, openOnce, WIDTH } from "./frame";

const FRAMES = 30;
/**
 * Seconds for which the figures move. This is longer than the exported film, because the benchmarks of playback show
 * up to five seconds.
 */
const MOVEMENT_SECONDS = 5;
const MIDDLE: [number, number] = [WIDTH / 2, HEIGHT / 2];
const sized = { width: WIDTH, height: HEIGHT, fps: 30, duration: FRAMES / 30 };

App.project.replace([{ comp: { ...defaultComp(), ...sized, id: "street" }, layers: [] }], "street");
App.Engine.start();

/**
 * The parts of a figure. x and y are the joint in pixels of the drawing; `parent` is the index of the part that
 * carries this one.
 */
const PARTS: readonly [x: number, y: number, length: number, width: number, parent?: number][] = [
  [960, 420, 300, 190],
  [960, 400, -180, 170, 0],
  [930, 300, 26, 30, 1],
  [990, 300, 26, 30, 1],
  [960, 350, 20, 60, 1],
  [960, 250, -60, 200, 1],
  [870, 440, 150, 56, 0],
  [870, 580, 140, 48, 6],
  [870, 710, 50, 50, 7],
  [1050, 440, 150, 56, 0],
  [1050, 580, 140, 48, 9],
  [1050, 710, 50, 50, 10],
  [910, 700, 170, 70, 0],
  [910, 860, 160, 60, 12],
  [1010, 700, 170, 70, 0],
  [1010, 860, 160, 60, 14],
];

/** Returns a part that is drawn by hand on a full-frame canvas and swings about its joint. */
function part(id: string, i: number): Layer {
  const [x, y, length, width, parent] = PARTS[i]!;
  // The joint counted from the centre of the canvas. A child has it as both position and anchor,
  // so at rest its canvas covers that of its parent exactly. The root is placed in the frame
  // instead: its joint (960, 420) becomes the anchor (0, -120), which puts the centre of its
  // canvas at (960, 540).
  const joint: [number, number] = [x - WIDTH / 2, y - HEIGHT / 2];
  const layer = newLayer(`${id}${i}`, "drawing", `Phần ${i}`, parent === undefined ? [x, y] : joint);
  layer.anchor = joint;
  layer.parent = parent === undefined ? null : `${id}${parent}`;
  layer.data = { w: WIDTH, h: HEIGHT };
  App.Project.ensureRt(layer);
  const pen = penOf(layer.rt.canvas!);
  pen.fillStyle = `hsl(${i * 40} 60% 60%)`;
  pen.lineWidth = 4;
  pen.beginPath();
  // A negative length extends upwards from the joint. Part 1 has y = 400 and length -180, so its
  // rectangle reaches from 220 to 400.
  pen.roundRect(x - width / 2, Math.min(y, y + length), width, Math.abs(length), 20);
  pen.fill();
  pen.stroke();
  App.Draw.pixelsChanged(layer);
  // Later parts swing further: part 0 from -12 to 12 degrees, part 15 from -27 to 27.
  App.Anim.setKey(layer, "rotation", 0, -12 - i);
  App.Anim.setKey(layer, "rotation", MOVEMENT_SECONDS, 12 + i);
  return layer;
}

const figures: CompData[] = ["A", "B"].map((id) => ({
  comp: { ...defaultComp(), ...sized, id, name: `Nhân vật ${id}` },
  layers: PARTS.map((_, i) => part(id, i)).reverse(),
}));

/**
 * Returns a copy of the figure whose parts are image files instead of drawings. Each file is as large as the frame.
 */
async function fromFiles({ comp, layers }: CompData): Promise<CompData> {
  // The files keep the order of the layers, because the imported items are matched to them by
  // index below.
  const files = layers.map(
    async ({ id, rt }) => new File([await rt.canvas!.convertToBlob()], `${comp.id}${id}.png`),
  );
  const items = await App.Media.importFiles(await Promise.all(files));
  const parts = layers.map((layer, i) => {
    // The copy keeps its id, so the `parent` references still hold within the new composition. It
    // needs an `rt` of its own, as it would otherwise share the drawing's canvas.
    const part: Layer = { ...layer, type: "image", data: { mediaId: items[i]!.id }, rt: {} };
    App.Project.ensureRt(part);
    return part;
  });
  // Waits for the pictures of the files, so that loading them doesn't fall into a measured frame.
  await App.FrameStep.whenReady(parts);
  return { comp: { ...comp, id: `${comp.id} files` }, layers: parts };
}

const figuresFromFiles = await Promise.all(figures.map(fromFiles));

function walking(i: number, nestedFigures: CompData[]): Layer {
  const layer = newLayer(`W${i}`, "comp", `Người ${i}`, MIDDLE);
  // The two figures alternate: walkers 0 and 2 show A, 1 and 3 show B. Each walker is also 10
  // points smaller than the one before, from 80 down to 50.
  layer.data = { compId: nestedFigures[i % 2]!.comp.id };
  layer.scale = [80 - 10 * i, 80 - 10 * i];
  App.Anim.setKey(layer, "pos", 0, [500 + 250 * i, 560]);
  App.Anim.setKey(layer, "pos", MOVEMENT_SECONDS, [900 + 250 * i, 560]);
  return layer;
}

/**
 * The first layer stays whole and serves as the sky. The others lose 200 more rows each, so sheet
 * 1 starts at y = 200 and sheet 4 at y = 800.
 */
const [sky, ...sheets] = detailedLayers(5, (layer, i) => {
  if (!i) return;
  // Houses, trees and a fence: each layer is empty at the top and filled below.
  const pen = layer.rt.canvas!.getContext("2d") as unknown as CanvasRenderingContext2D;
  pen.clearRect(0, 0, WIDTH, 200 * i);
});

function street(people: number, background: Layer[], nestedFigures = figures): void {
  const comp = { ...defaultComp(), ...sized, id: "street" };
  // The walkers come first and the background last. Other code here relies on this to find the
  // walkers at the start of the list.
  const layers = [...Array.from({ length: people }, (_, i) => walking(i, nestedFigures)), ...background];
  App.project.replace([{ comp, layers }, ...nestedFigures], "street");
}

async function exportFilm(): Promise<void> {
  const context: ExportContext = {
    comp: App.project.comp,
    options: { noAudio: true },
    onProgress() {},
    signal: null,
  };
  await App.reg.exporters.get("video")!.run(context);
}

async function timeOf(people: number): Promise<number> {
  street(people, [sky!]);
  // The first export isn't timed, so that work done only once, such as filling caches, doesn't
  // raise the goal.
  await exportFilm();
  const start = performance.now();
  await exportFilm();
  return performance.now() - start;
}

const alone = openOnce(() => street(0, [sky!]));
const two = openOnce(() => street(2, [sky!]));
const twoFiled = openOnce(() => street(2, [sky!], figuresFromFiles));
const close = openOnce(() => {
  street(2, [sky!]);
  // `street` creates new walkers each time, so this scale doesn't carry over to other scenes.
  for (const walker of App.project.layers.slice(0, 2)) walker.scale = [900, 900];
});
const graded = openOnce(() => {
  street(2, [sky!]);
  // These parts belong to `figures`, which other scenes show too, and nothing takes the saturation
  // back. The benchmark with this scene therefore has to stay last. The copies from files were
  // made earlier and aren't affected.
  for (const part of figures.flatMap(({ layers }) => layers)) part.saturation = -40;
});
const four = openOnce(() => street(4, [...sheets, sky!]));

export default [
  { name: "The next frame of a street", goal: 1000 / 30, prepare: alone, run: drawNextFrame },
  { name: "… with two drawn characters of 16 parts", goal: 1000 / 30, prepare: two, run: drawNextFrame },
  {
    name: "… the same from files, one for each part",
    goal: 1000 / 30,
    prepare: twoFiled,
    run: drawNextFrame,
  },
  { name: "… the same in the light preview", goal: 1000 / 60, prepare: two, run: drawNextReducedFrame },
  {
    name: "… with four characters before five sheets",
    goal: 1000 / 24,
    prepare: four,
    run: drawNextFrame,
  },
  { name: "… with two characters seen from close by", goal: 1000 / 24, prepare: close, run: drawNextFrame },
  { name: `A film of ${FRAMES} frames of the street`, prepare: alone, run: exportFilm },
  {
    name: `… with two characters`,
    goal: 1.5 * (await timeOf(0)),
    prepare: two,
    run: exportFilm,
  },
  { name: "The next frame of two characters whose parts are graded", prepare: graded, run: drawNextFrame },
] satisfies Bench[];
