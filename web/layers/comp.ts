import { App } from "../core/app";
import type { Box } from "../core/box";
import type { CompData, Layer } from "../core/records";
import { layerTypes } from "../core/registry";
import { util } from "../core/util";
import { Renderer } from "../engine/renderer/api";
import { compIn, timeInside } from "../model/project/within";

declare module "../core/records" {
  interface LayerRuntime {
    /** Canvas into which the nested composition of this layer is drawn. */
    cv?: HTMLCanvasElement;
    /** Further canvases for a composition that contains itself, one for each nesting level. */
    cvInner?: HTMLCanvasElement[];
  }
}

/** Returns the canvas for the current nesting level, resized to the nested composition. */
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

const inside = <T>(layer: Layer, { comp }: CompData, t: number, work: (time: number) => T): T | null =>
  Renderer.nest(layer, comp.id, () => work(timeInside([layer], t)));

/**
 * Converts a box from the composition's coordinates to those of the layer, whose origin is the composition's centre.
 */
const toLayerBox = ({ x0, y0, x1, y1 }: Box, { comp: { width, height } }: CompData): Box => ({
  x0: x0 - width / 2,
  y0: y0 - height / 2,
  x1: x1 - width / 2,
  y1: y1 - height / 2,
});

/**
 * Returns how many pixels the visible content extends beyond the composition's frame. The result is limited to the
 * length of the frame's longer side.
 */
function extentBeyondFrame(layer: Layer, child: CompData, t: number): number {
  const box = inside(layer, child, t, (time) => Renderer.seenOf(child, time).box);
  if (!box) return 0;
  const { width, height } = child.comp;
  const beyond = Math.max(-box.x0, -box.y0, box.x1 - width, box.y1 - height);
  return util.clamp(Math.ceil(beyond), 0, Math.max(width, height));
}

App.on("layer:left", (rt) => {
  delete rt.cv;
  delete rt.cvInner;
});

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

  getSize(layer, t) {
    const child = compIn(layer);
    if (!child) return { w: 640, h: 360 };
    const { width: w, height: h } = child.comp;
    if (!Renderer.isOpenFrame(child)) return { w, h };
    return {
      w,
      h,
      // Calculate `bleed` only when it is read, because the calculation examines every layer of the nested
      // composition. Most callers need only `w` and `h`.
      get bleed() {
        return extentBeyondFrame(layer, child, t);
      },
    };
  },

  painted(layer, t) {
    const child = compIn(layer);
    const seen = child && inside(layer, child, t, (time) => Renderer.seenOf(child, time));
    return seen ? seen.box && toLayerBox(seen.box, child!) : undefined;
  },

  /**
   * A cut shortens the composition inside the clip. When the clip is extended again, the composition grows too, so its
   * length before the cut counts.
   */
  mediaDuration(layer) {
    const { duration = 0, cut } = compIn(layer)?.comp ?? {};
    return Math.max(duration, Number(cut?.duration) || 0);
  },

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
    const child = compIn(layer);
    const draw = (time: number) => {
      ctx.save();
      ctx.translate(-w / 2, -h / 2);
      Renderer.drawNested(ctx, child!, time);
      ctx.restore();
      return true;
    };
    if (child && inside(layer, child, t, draw)) return;
    ctx.strokeStyle = "#a55";
    ctx.strokeRect(-w / 2, -h / 2, w, h);
  },
});
