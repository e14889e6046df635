import { App } from "../../core/app";
import { canvasBytes, memoryHolders } from "../../core/memory";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { Project } from "../../model/project/api";
import { dragNumber } from "../../ui/drag";
import { isAwaited, isLooking } from "../glimpses";
import { MOVED, type Purpose, Renderer } from "../renderer/api";
import { drawPart } from "../renderer/part";
import { hand } from "../seeking";
import { Engine, type EngineApi, playSteps } from "./api";
import { hold, isHeld, isImpatient, letRun } from "./held";
import { giveUpMarked } from "./marked";
import { wakes } from "./rest";
import { isNextReady, stop } from "./sync";

function setPlaying(on: boolean): void {
  Engine.playing = on;
  App.state.playing = on;
}

/** Playback goes on from this time, now. */
function runFrom(t: number): void {
  App.state.time = t;
  Engine._wall0 = performance.now();
  Engine._t0 = t;
}

function finish(t: number): void {
  App.state.time = t;
  Engine._dirty = true;
  Engine.render();
  Engine.pause();
  App.emit("time:changed", { t, playing: false });
  App.emit("play:end", {});
}

/** Clips, sound and clock start together. */
function start(): void {
  letRun();
  runFrom(App.state.time);
  Engine.syncMedia(true);
  Engine.scheduleGains();
}

const isReady = (): boolean => isNextReady() && !wakes();

/** Moves the playhead with the clock; false when playback has just ended. */
function advance(): boolean {
  if (isHeld()) {
    if (isImpatient() || isReady()) start();
    return true;
  }
  const t = Engine._t0 + ((performance.now() - Engine._wall0) / 1000) * Engine.rate;
  const max = Engine.maxTime();
  if (t < max) {
    App.state.time = t;
    Engine.syncMedia(true);
  } else if (Engine.loop && !Engine.exporting) {
    runFrom(0);
    Engine.syncMedia(true);
    Engine.scheduleGains();
  } else {
    finish(max);
    return false;
  }
  App.emit("time:changed", { t: App.state.time, playing: true });
  Engine._dirty = true;
  return true;
}

function onFrame(): void {
  requestAnimationFrame(onFrame);
  if (Engine.playing && !advance()) return;
  // The frame on show can stay for a moment until the next one has its pictures.
  if (Engine._dirty && (hand.rests || !isAwaited())) Engine.render();
}

/** Milliseconds between two looks at the clock while the page is hidden. */
const HIDDEN_STEP = 50;

/** A hidden page gets no frames, but its sound goes on: clips must still begin and end in time. */
function watchHiding(): void {
  let timer: ReturnType<typeof setInterval> | undefined;
  document.addEventListener("visibilitychange", () => {
    clearInterval(timer);
    if (document.hidden) timer = setInterval(() => Engine.playing && advance(), HIDDEN_STEP);
  });
}

/** A film recorded while it plays takes what the players show. */
function purpose(): Purpose {
  if (!Engine.exporting) return "show";
  return Engine.playing ? "whole" : "film";
}

/** Seconds that the playhead passes at once when the hand hurries. */
const HASTE = 0.1;
/** Milliseconds without a move after which it slows down, also while it still holds the playhead; and then rests. */
const PAUSE = 150;
const STILL = 600;
let movedAt = Number.NEGATIVE_INFINITY;
let moving = 0;
let resting: ReturnType<typeof setTimeout> | undefined;

/** First clips with an open file go to their exact picture. Opening files takes the page's time: that comes after. */
function slowDown(): void {
  clearTimeout(resting);
  const isSeen = !isLooking() || performance.now() - movedAt > STILL;
  if (hand.hurries || !isSeen) resting = setTimeout(slowDown, PAUSE);
  else hand.rests = true;
  hand.hurries = false;
  Engine.syncMedia(Engine.playing);
}

function letGo(): void {
  clearTimeout(resting);
  if (hand.rests) return;
  Object.assign(hand, { hurries: false, rests: true });
  Engine.syncMedia(Engine.playing);
}

/** Tells dragging from single jumps and steps. On a busy page the moves of one drag may come late. */
function followHand(from: number, to: number): void {
  clearTimeout(resting);
  if (Engine.playing) return;
  const now = performance.now();
  const drag = dragNumber();
  const goesOn = now - movedAt < PAUSE && (hand.hurries || Math.abs(to - from) > HASTE);
  Object.assign(hand, { hurries: drag ? drag === moving : goesOn, rests: false });
  movedAt = now;
  moving = drag;
  resting = setTimeout(slowDown, drag ? STILL : PAUSE);
}

App.on("drag:ended", () => {
  if (hand.rests) return;
  clearTimeout(resting);
  if (hand.hurries) slowDown();
  else resting = setTimeout(slowDown, PAUSE);
});

let leases = 0;
/** The time of the last picture. */
let shownAt = Number.NaN;

/** Drawing the whole picture between two strokes that follow each other quickly would hold up the second one. */
const REST_MS = 300;
let wholeLater: ReturnType<typeof setTimeout> | undefined;

/** Pieces that were drawn one by one differ from the whole by how their pixels were rounded. */
function drawWhole(): void {
  if (!Engine._dirty) Engine._dirty = true;
}

memoryHolders.add({ id: "engine", kind: "buffers", bytes: () => canvasBytes(Engine.canvas) });

export const transport = {
  start() {
    if (Engine._started) return;
    Engine._started = true;
    Engine.ctx = Engine.canvas.getContext("2d", { alpha: false }) as CanvasRenderingContext2D;
    Engine.syncSize();
    App.on("comp:changed", () => {
      Engine.syncSize();
      Engine.seek(App.state.time);
    });
    App.on("project:changed", ({ places }) => Renderer.request(places ? MOVED : undefined));
    watchHiding();
    requestAnimationFrame(onFrame);
  },

  syncSize() {
    const { canvas, _scale } = Engine;
    const { width, height } = Inplace.dispComp();
    const pixels = { width, height };
    for (const side of ["width", "height"] as const) {
      const size = Math.max(1, Math.round(pixels[side] * _scale));
      // Setting a canvas size clears the canvas, also when it is the same.
      if (canvas[side] !== size) canvas[side] = size;
      if (canvas.style[side] !== `${pixels[side]}px`) canvas.style[side] = `${pixels[side]}px`;
    }
    Engine._dirty = true;
  },

  maxTime() {
    const { duration, fps } = App.project.comp;
    return Math.max(0, duration - 1 / util.fpsOf(fps));
  },

  render() {
    const scale = Engine.exporting ? 1 : Engine.proxyScale?.() || 1;
    if (scale !== Engine._scale) {
      Engine._scale = scale;
      Engine.syncSize();
    }
    const change = Engine._dirty;
    Engine._dirty = false;
    const t = App.state.time;
    const isSame = shownAt === t && !Engine.exporting;
    shownAt = t;
    const isMoving = isSame && change === MOVED;
    const draw = () => {
      clearTimeout(wholeLater);
      if (isSame && typeof change === "object" && drawPart(Engine.ctx, change, t, scale)) {
        if (!change.goesOn) wholeLater = setTimeout(drawWhole, REST_MS);
        return;
      }
      // The rest of a picture that is drawn in part stays as it was.
      Engine.isWhole = true;
      if (scale === 1) Renderer.render(Engine.ctx, t);
      else Renderer.render(Engine.ctx, t, { scale });
    };
    const lack = Renderer.lackOf(() => Renderer.within({ purpose: purpose(), isMoving }, draw));
    if (lack === "part") Engine.isWhole = false;
    App.emit("frame:rendered", { t });
  },

  seek(asked) {
    const held = util.clamp(asked, 0, Engine.maxTime());
    followHand(App.state.time, held);
    if (Engine.playing) runFrom(held);
    else App.state.time = util.snapTime(held);
    Engine.syncMedia(Engine.playing);
    if (Engine.playing) Engine.scheduleGains();
    Engine._dirty = true;
    App.emit("time:seek");
    App.emit("time:changed", { t: App.state.time, playing: Engine.playing });
  },

  play() {
    if (Engine.playing) return;
    letGo();
    playSteps.each((step) => step.run());
    Engine.getAudioCtx();
    Engine.resumeAudio(true);
    const atEnd = App.state.time >= Engine.maxTime() - 0.000001;
    setPlaying(true);
    if (atEnd) App.state.time = 0;
    if (Engine.exporting || isReady()) start();
    else hold();
    App.emit("play:state", { playing: true });
  },

  pause() {
    letGo();
    const wasPlaying = Engine.playing;
    letRun();
    setPlaying(false);
    for (const layer of Project.allLayers()) {
      const element = App.layerMedia(layer);
      if (element) stop(element);
    }
    if (!wasPlaying) return;
    const t = util.clamp(util.snapTime(App.state.time), 0, Engine.maxTime());
    App.state.time = t;
    Engine._dirty = true;
    Engine.syncMedia(false);
    App.emit("play:state", { playing: false });
    App.emit("time:changed", { t, playing: false });
  },

  toggle() {
    if (Engine.playing) Engine.pause();
    else Engine.play();
  },

  holdExport() {
    if (!leases++) giveUpMarked();
    Engine.exporting = true;
    Renderer.purpose = "film";
    let held = true;
    return () => {
      if (held && --leases === 0) {
        Engine.exporting = false;
        Renderer.purpose = "whole";
      }
      held = false;
    };
  },
} satisfies Partial<EngineApi>;
