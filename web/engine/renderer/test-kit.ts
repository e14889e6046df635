import "../../model";
import "../renderer";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { Renderer, type RenderOptions } from "./api";

/** Data of a "box" layer: a plain rectangle around the layer's origin. */
interface Box {
  w: number;
  h: number;
  color: string;
}

App.registerLayerType({
  id: "box",
  getSize: ({ data }) => ({ w: data.w as number, h: data.h as number }),
  draw(ctx, { data }, _t, { w, h }) {
    ctx.fillStyle = data.color as string;
    ctx.fillRect(-w / 2, -h / 2, w, h);
  },
});

export type Fields = Omit<Partial<Layer>, "data"> & { data?: Record<string, unknown> };

/** Opens a composition of 40 × 20 pixels with these layers, the first on top. */
export function scene(...layers: Layer[]): void {
  const comp = { ...defaultComp(), id: "C1", width: 40, height: 20 };
  App.project.replace([{ comp, layers }], "C1");
}

/** Creates a layer in the centre of the composition. */
export function layerOf(type: string, id: string, fields: Fields = {}): Layer {
  return Object.assign(newLayer(id, type, id, [20, 10]), fields);
}

export function box(id: string, data: Partial<Box>, fields: Fields = {}): Layer {
  return layerOf("box", id, { ...fields, data: { w: 40, h: 20, color: "#ff0000", ...data } });
}

/** Draws the open composition. Returns a function that reads a pixel as [red, green, blue, alpha]. */
export function paint(t = 0, options: RenderOptions = { transparent: true }) {
  const canvas = document.createElement("canvas");
  canvas.width = 40;
  canvas.height = 20;
  const ctx = canvas.getContext("2d")!;
  Renderer.render(ctx, t, options);
  return (x: number, y: number) => [...ctx.getImageData(x, y, 1, 1).data];
}
