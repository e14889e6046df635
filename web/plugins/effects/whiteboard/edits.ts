import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { isFilm } from "../../../model/layer";
import { piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { Whiteboard, type WhiteboardApi, type WhiteboardSettings } from "../whiteboard-api";
import { fillShare } from "./plan/build";
import { OUT, PROP } from "./progress";
import { fitStyle } from "./settings";
import { greyOf } from "./trace/edges";

/** Minimum number of seconds for which a picture stays visible after an animated hand has finished drawing it. */
const MIN_FINISHED_SECONDS = 0.5;
/** An animated hand uncovers a playing video bit by bit. It finishes this many seconds before the video ends. */
const REVEALED_BEFORE_END_SECONDS = 0.1;
/** Minimum number of seconds in which an animated hand draws a layer. */
const MIN_DRAWING_SECONDS = 0.2;
/**
 * Speed at which an animated hand draws lines. In one second it draws a line that is this many times as long as the
 * picture's diagonal.
 */
const DIAGONALS_PER_SECOND = 3;
/** Seconds in which an animated hand uncovers a video, at normal speed. */
const VIDEO_SECONDS = 4;
/** Seconds in which an animated hand colours a picture without drawing lines, at normal speed. */
const COLOURING_SECONDS = 3;

/**
 * The brightness of the background is measured in a copy whose longer side has this many pixels. An average below
 * `MAX_DARK_BRIGHTNESS` counts as dark (0 is black, 255 is white).
 */
const SAMPLE_SIDE_PX = 48;
const MAX_DARK_BRIGHTNESS = 70;
const CHALK_COLOR = "#ffffff";

const roundedToTenth = (v: number) => Math.round(v * 10) / 10;

/** Whether the background below the layer is so dark that black lines would be invisible. */
function isOnDark({ id, start }: Layer): boolean {
  const { comp, layers } = App.project;
  const scale = SAMPLE_SIDE_PX / Math.max(comp.width, comp.height);
  const [w, h] = [Math.ceil(comp.width * scale), Math.ceil(comp.height * scale)];
  const below = layers.slice(layers.findIndex((layer) => layer.id === id) + 1);
  return Renderer.borrowing(() => {
    const ctx = Renderer.canvas(w, h, { read: true });
    Renderer.renderComp(ctx, comp, below, start, { scale });
    const grey = greyOf(ctx.getImageData(0, 0, w, h).data, false);
    return grey.reduce((sum, one) => sum + one, 0) / grey.length < MAX_DARK_BRIGHTNESS;
  });
}

function firstSettings(layer: Layer): Partial<WhiteboardSettings> {
  const { type } = layer;
  const dur = piecesOf(layer).reduce((sum, piece) => sum + piece.dur, 0);
  if (type === "image") return {};
  if (!isFilm(layer)) return { paper: "", ...(isOnDark(layer) && { color: CHALK_COLOR }) };
  return { paper: "", dur: roundedToTenth(Math.min(Whiteboard.DEF.dur, Math.max(0.5, 0.8 * dur))) };
}

function writeKeys(layer: Layer, start: number, seconds: number): void {
  layer.keys[PROP] = [];
  for (const [t, v] of [
    [start, 0],
    [start + seconds, 100],
  ] as const) {
    Anim.setInterp(Anim.setKey(layer, PROP, t, v), "linear");
  }
}

export const editing = {
  retime(layer) {
    const pieces = piecesOf(layer);
    const [first, last] = [pieces[0]!, pieces.at(-1)!];
    const start = Anim.sorted(layer, PROP)[0]?.t ?? first.start;
    const wanted = Math.max(MIN_DRAWING_SECONDS, Number(Whiteboard.cfg(layer).dur) || Whiteboard.DEF.dur);
    const end = Project.layerEnd(last);
    const room = Math.max(MIN_DRAWING_SECONDS, end - start - REVEALED_BEFORE_END_SECONDS);
    const seconds = isFilm(layer) ? Math.min(wanted, room) : wanted;
    for (const piece of pieces) if (piece.wb) writeKeys(piece, start, seconds);
    if (!isFilm(layer)) last.dur = Math.max(end, start + wanted + MIN_FINISHED_SECONDS) - last.start;
  },

  apply(layer, wanted) {
    if (!Whiteboard.supports(layer)) return false;
    const style = fitStyle(layer, wanted ?? layer.wb?.style);
    App.edit(layer.wb ? `Kiểu vẽ tay: ${style.label}` : "Bật hiệu ứng vẽ tay", () => {
      const isNew = !layer.wb || !Anim.hasKeys(layer, PROP);
      const own = layer.wb ?? firstSettings(layer);
      // The effect shows a hand that draws the picture. It draws all pieces of a cut clip as one picture, so all of
      // them get the same settings.
      for (const piece of piecesOf(layer)) {
        piece.wb = util.clone({
          ...Whiteboard.DEF,
          ...(piece.wb ?? own),
          on: true,
          style: style.id,
          fillPct: style.fill,
        });
        if (isNew) delete piece.keys[PROP];
      }
      if (isNew) Whiteboard.retime(layer);
    });
    Renderer.request();
    return true;
  },

  remove(layer) {
    if (!layer.wb) return;
    App.edit("Gỡ hiệu ứng vẽ tay", () => {
      for (const piece of piecesOf(layer)) {
        delete piece.wb;
        delete piece.wbProg;
        delete piece.keys[PROP];
        delete piece.rt.wb;
      }
    });
    Renderer.request();
  },

  speedDur(layer, speed = 1) {
    const { style, fillPct, dur } = Whiteboard.cfg(layer);
    const plan = Whiteboard.plan(layer);
    if (!plan) return dur;
    const seconds = (drawing: number, least: number) =>
      roundedToTenth(util.clamp(drawing / (1 - OUT), least, 60));
    if (plan.video) return seconds(VIDEO_SECONDS / speed, 1);
    if (style === "paint") return seconds(COLOURING_SECONDS / speed, 1.5);
    const lines = plan.ink / plan.diag / (DIAGONALS_PER_SECOND * speed);
    return seconds(lines / Math.max(0.05, 1 - fillShare(style, fillPct)), 1.5);
  },
} satisfies Partial<WhiteboardApi>;
