import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { Whiteboard, type WhiteboardApi, type WhiteboardSettings } from "../whiteboard-api";
import { fillShare } from "./plan/build";
import { OUT, PROP } from "./progress";
import { fitStyle } from "./settings";
import { greyOf } from "./trace/edges";

/** The finished picture stays at least so long. */
const REST = 0.5;
/** A film is whole so long before its end. */
const BEFORE_END = 0.1;
const SHORTEST = 0.2;
/** Box diagonals of line that a pen draws in a second at the usual speed. */
const PACE = 3;
/** Seconds for a sweep over a film, and for a picture that is only coloured. */
const SWEEP = 4;
const COLOURING = 3;

/** Pixels of the small picture that tells how dark it is there, and the grey (0 to 255) below which it is. */
const SAMPLE = 48;
const DARK = 70;
const CHALK = "#ffffff";

const tenth = (v: number) => Math.round(v * 10) / 10;

/** The usual ink would not be seen on what lies under the layer. */
function isOnDark({ id, start }: Layer): boolean {
  const { comp, layers } = App.project;
  const scale = SAMPLE / Math.max(comp.width, comp.height);
  const [w, h] = [Math.ceil(comp.width * scale), Math.ceil(comp.height * scale)];
  const below = layers.slice(layers.findIndex((layer) => layer.id === id) + 1);
  return Renderer.borrowing(() => {
    const ctx = Renderer.canvas(w, h, { read: true });
    Renderer.renderComp(ctx, comp, below, start, { scale });
    const grey = greyOf(ctx.getImageData(0, 0, w, h).data, false);
    return grey.reduce((sum, one) => sum + one, 0) / grey.length < DARK;
  });
}

function firstSettings(layer: Layer): Partial<WhiteboardSettings> {
  const { type, dur } = layer;
  if (type === "image") return {};
  if (type !== "video") return { paper: "", ...(isOnDark(layer) && { color: CHALK }) };
  return { paper: "", dur: tenth(Math.min(Whiteboard.DEF.dur, Math.max(0.5, 0.8 * dur))) };
}

function writeKeys(layer: Layer, t0: number, seconds: number): void {
  layer.keys[PROP] = [];
  for (const [t, v] of [
    [t0, 0],
    [t0 + seconds, 100],
  ] as const) {
    Anim.setInterp(Anim.setKey(layer, PROP, t, v), "linear");
  }
}

export const editing = {
  retime(layer) {
    const t0 = Anim.sorted(layer, PROP)[0]?.t ?? layer.start;
    const wanted = Math.max(SHORTEST, Number(Whiteboard.cfg(layer).dur) || Whiteboard.DEF.dur);
    const end = layer.start + layer.dur;
    if (layer.type === "video") {
      writeKeys(layer, t0, Math.min(wanted, Math.max(SHORTEST, end - t0 - BEFORE_END)));
      return;
    }
    writeKeys(layer, t0, wanted);
    layer.dur = Math.max(end, t0 + wanted + REST) - layer.start;
  },

  apply(layer, wanted) {
    if (!Whiteboard.supports(layer)) return false;
    const style = fitStyle(layer, wanted ?? layer.wb?.style);
    App.edit(layer.wb ? `Kiểu vẽ tay: ${style.label}` : "Bật hiệu ứng vẽ tay", () => {
      const fresh = !layer.wb;
      const own = layer.wb ?? firstSettings(layer);
      layer.wb = { ...Whiteboard.DEF, ...own, on: true, style: style.id, fillPct: style.fill };
      if (fresh || !Anim.hasKeys(layer, PROP)) {
        delete layer.keys[PROP];
        Whiteboard.retime(layer);
      }
    });
    Renderer.request();
    return true;
  },

  remove(layer) {
    if (!layer.wb) return;
    App.edit("Gỡ hiệu ứng vẽ tay", () => {
      delete layer.wb;
      delete layer.wbProg;
      delete layer.keys[PROP];
      delete layer.rt.wb;
    });
    Renderer.request();
  },

  speedDur(layer, speed = 1) {
    const { style, fillPct, dur } = Whiteboard.cfg(layer);
    const plan = Whiteboard.plan(layer);
    if (!plan) return dur;
    const seconds = (drawing: number, least: number) => tenth(util.clamp(drawing / (1 - OUT), least, 60));
    if (plan.video) return seconds(SWEEP / speed, 1);
    if (style === "paint") return seconds(COLOURING / speed, 1.5);
    const lines = plan.ink / plan.diag / (PACE * speed);
    return seconds(lines / Math.max(0.05, 1 - fillShare(style, fillPct)), 1.5);
  },
} satisfies Partial<WhiteboardApi>;
