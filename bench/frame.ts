import { App } from "../web/core/app";
import type { Layer } from "../web/core/records";
import { defaultComp } from "../web/model/comp";

export const WIDTH = 1920;
export const HEIGHT = 1080;

const canvas = document.createElement("canvas");
canvas.width = WIDTH;
canvas.height = HEIGHT;
const ctx = canvas.getContext("2d")!;

/** Draws one frame to the end: reading a pixel waits for the drawing, which the browser puts off. */
export function frame(t: number): void {
  App.Renderer.render(ctx, t);
  ctx.getImageData(0, 0, 1, 1);
}

export function open(layers: Layer[]): void {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers }], "C1");
}
