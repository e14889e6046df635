import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";
import { newLayer } from "../web/model/layer";

export const WIDTH = 1920;
export const HEIGHT = 1080;

const newCanvas = (scale = 1): CanvasRenderingContext2D => {
  const canvas = document.createElement("canvas");
  canvas.width = WIDTH * scale;
  canvas.height = HEIGHT * scale;
  return canvas.getContext("2d")!;
};
const ctx = newCanvas();
/** Scale of the reduced preview quality. */
const REDUCED_SCALE = 0.5;
const small = newCanvas(REDUCED_SCALE);

/**
 * Draws one frame completely. The browser postpones drawing commands until a pixel is read, so one pixel is read
 * here.
 */
export function frame(t: number): void {
  App.Renderer.within({ purpose: "show" }, () => App.Renderer.render(ctx, t));
  ctx.getImageData(0, 0, 1, 1);
}

export function open(layers: Layer[]): void {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers }], "C1");
}

let openedLast: (() => void) | undefined;

/**
 * Returns a function that opens a test project, unless it is open already. Later runs then find full caches, as every
 * frame but the first one does during playback.
 */
export const openOnce = (openProject: () => void) => (): void => {
  if (openedLast !== openProject) openProject();
  openedLast = openProject;
};

/** Returns layers whose pictures fill the frame and have detail everywhere, as photos and videos do. */
export function detailedLayers(count: number, change: (layer: Layer, i: number) => void): Layer[] {
  return Array.from({ length: count }, (_, i) => {
    const pen = newCanvas();
    const fill = pen.createLinearGradient(0, 0, WIDTH, HEIGHT);
    fill.addColorStop(0, `hsl(${i * 50} 80% 60%)`);
    fill.addColorStop(1, "#0050c8");
    pen.fillStyle = fill;
    pen.fillRect(0, 0, WIDTH, HEIGHT);
    for (let k = 0; k < 4000; k++) {
      pen.fillStyle = `hsl(${k * 137} 70% ${20 + (k % 60)}% / 0.5)`;
      pen.fillRect((k * 331) % WIDTH, (k * 197) % HEIGHT, 60, 40);
    }
    const layer = newLayer(`L${i}`, "drawing", `Ảnh ${i}`, [WIDTH / 2, HEIGHT / 2]);
    layer.data = { w: WIDTH, h: HEIGHT };
    layer.rt.canvas = pen.canvas as never;
    layer.rt._ok = true;
    change(layer, i);
    return layer;
  });
}

let t = 0;

/** Draws the next frame, as playback does. */
export const drawNextFrame = () => frame((t += 1 / 30) % 5);

/** Draws the next frame in the reduced preview quality. */
export function drawNextReducedFrame(): void {
  App.Renderer.render(small, (t += 1 / 30) % 5, { scale: REDUCED_SCALE });
  small.getImageData(0, 0, 1, 1);
}
