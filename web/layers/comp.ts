import { App } from "../core/app";
import type { CompData, Layer } from "../core/records";
import { layerTypes } from "../core/registry";
import { Renderer } from "../engine/renderer/api";
import { compIn, timeInside } from "../model/project/within";

declare module "../core/records" {
  interface LayerRuntime {
    /** What the child composition of a composition layer is drawn into. */
    cv?: HTMLCanvasElement;
    /** The same for a composition inside itself, one for each further level. */
    cvInner?: HTMLCanvasElement[];
  }
}

/** The canvas for the layer as often as it is being drawn now, at the child's size. */
function canvasFor(layer: Layer, { comp }: CompData): HTMLCanvasElement {
  const { rt } = layer;
  const level = Renderer.compStack.filter((entry) => entry.layer === layer).length - 1;
  rt.cv ??= document.createElement("canvas");
  if (level > 0) {
    rt.cvInner ??= [];
    rt.cvInner[level - 1] ??= document.createElement("canvas");
  }
  const canvas = level > 0 ? rt.cvInner![level - 1]! : rt.cv;
  if (canvas.width !== comp.width) canvas.width = comp.width;
  if (canvas.height !== comp.height) canvas.height = comp.height;
  return canvas;
}

layerTypes.add({
  id: "comp",
  label: "Bố cục lồng",
  icon: "layers",
  color: "#8a6fd1",
  hasAudio: true,
  hostsComp: true,
  properties: [
    {
      type: "button",
      label: "Mở bố cục này (nhấp đúp lớp)",
      run: () => void App.runCommand("comp.openSelected"),
    },
  ],

  create(layer, options) {
    layer.data = { compId: options.compId as string };
    const child = compIn(layer);
    layer.name = child?.comp.name ?? "Bố cục";
    layer.dur = child?.comp.duration ?? 5;
  },

  init(layer) {
    layer.rt.cv = document.createElement("canvas");
  },

  getSize(layer) {
    const child = compIn(layer);
    return child ? { w: child.comp.width, h: child.comp.height } : { w: 640, h: 360 };
  },

  mediaDuration: (layer) => compIn(layer)?.comp.duration ?? 0,

  renderTo(layer, t) {
    const child = compIn(layer);
    if (!child) return null;
    return Renderer.nest(layer, child.comp.id, () => {
      const canvas = canvasFor(layer, child);
      const time = timeInside([layer], t);
      const ctx = canvas.getContext("2d")!;
      Renderer.renderComp(ctx, child.comp, child.layers, time, { transparent: true });
      return canvas;
    });
  },

  picture: (layer, t) => App.layerType(layer)?.renderTo?.(layer, t) ?? null,

  draw(ctx, layer, t, { w, h }) {
    const picture = App.layerType(layer)?.renderTo?.(layer, t);
    if (picture) {
      ctx.drawImage(picture, -w / 2, -h / 2, w, h);
      return;
    }
    ctx.strokeStyle = "#a55";
    ctx.strokeRect(-w / 2, -h / 2, w, h);
  },
});
