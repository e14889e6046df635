import { App } from "../../core/app";
import { beginFrame, canvasBytes, memoryHolders } from "../../core/memory";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { Project } from "../../model/project/api";
import { dragNumber } from "../../ui/drag";
import { awaitsFirstPicture, hasPreviewRequests } from "../previews";
import { MOVED, type Purpose, Renderer } from "../renderer/api";
import { drawPart } from "../renderer/part";
import { pauseElement, playheadMotion } from "../seeking";
import { Engine, type EngineApi, playSteps } from "./api";
import { awaitsSound, chooseLead, followLatency, readClock, restartClock, runsAhead } from "./clock";
import { endHold, holdPlayback, isHeld, isHoldTimedOut } from "./held";
import { resetTaintedCanvases } from "./marked";
import { isResuming } from "./rest";
import { areClipsReady } from "./sync";

function setPlaying(on: boolean): void {
  Engine.playing = on;
  App.state.playing = on;
}

function finish(t: number): void {
  App.state.time = t;
  Engine._dirty = true;
  Engine.render();
  Engine.pause();
  App.emit("time:changed", { t, playing: false });
  App.emit("play:end", {});
}

/**
 * Moves the playhead to another time, and makes the players of all clips follow. `isSameTime`: the playhead stays at
 * its time, and only the players must follow, because the composition has changed.
 */
function moveTo(requestedTime: number, isSameTime = false): void {
  const newTime = util.clamp(requestedTime, 0, Engine.maxTime());
  notePlayheadMove(App.state.time, newTime);
  if (Engine.playing) restartClock(newTime, isSameTime && !isHeld());
  else App.state.time = util.snapTime(newTime);
  Engine.syncMedia(Engine.playing);
  if (Engine.playing) Engine.scheduleGains();
  Engine._dirty = true;
  if (!isSameTime) App.emit("time:seek");
  App.emit("time:changed", { t: App.state.time, playing: Engine.playing, isKept: isSameTime });
}

/** Starts clips, sound and clock together. */
function start(): void {
  endHold();
  restartClock(App.state.time);
  Engine.syncMedia(true);
  Engine.scheduleGains();
}

/** Whether all clips are at their place and can start together with the clock. */
function isReady(): boolean {
  // Players that were just opened, for example after a save, are still at the beginning of their file. They must jump
  // to their place before the playhead moves, or else they would be heard too late or too early.
  Engine.syncMedia(false);
  return areClipsReady() && !isResuming();
}

/** Moves the playhead with the clock. Returns false if playback has just ended. */
function advance(): boolean {
  if (followLatency()) {
    restartClock(App.state.time);
    if (!isHeld()) holdPlayback();
  }
  if (isHeld()) {
    if (isHoldTimedOut(runsAhead()) || isReady()) start();
    return true;
  }
  const t = readClock();
  const max = Engine.maxTime();
  if (awaitsSound()) {
    Engine.syncMedia(true);
    return true;
  }
  if (t < max) {
    App.state.time = t;
    Engine.syncMedia(true);
  } else if (Engine.loop && !Engine.exporting) {
    restartClock(0, true);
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
  // While the user moves the playhead, a clip may not have any picture to show yet. The viewer then keeps showing the
  // previous frame for a moment.
  if (Engine._dirty && (playheadMotion.isStill || !awaitsFirstPicture())) Engine.render();
}

/** Milliseconds between two updates of the playhead while the page is hidden. */
const HIDDEN_STEP_MS = 50;

/**
 * Keeps playback going while the page is hidden. Browsers don't run animation frames then, but clips must still start
 * and end in time.
 */
function watchHiding(): void {
  let timer: ReturnType<typeof setInterval> | undefined;
  document.addEventListener("visibilitychange", () => {
    clearInterval(timer);
    if (document.hidden) timer = setInterval(() => Engine.playing && advance(), HIDDEN_STEP_MS);
  });
}

/**
 * Returns what the frame is drawn for. "show": for the viewer. "film": for an export that decodes the exact pictures of
 * all videos. "whole": for an export that records running playback. Such a frame is complete, but contains the pictures
 * that the playing videos have reached.
 */
function framePurpose(): Purpose {
  if (!Engine.exporting) return "show";
  return Engine.playing ? "whole" : "film";
}

/** A single move of the playhead by more than this many seconds counts as fast. */
const FAST_MOVE_SECONDS = 0.1;
/** Milliseconds without a move after which the playhead counts as slow. */
const SLOW_AFTER_MS = 150;
/** Milliseconds without a move after which the playhead counts as still, even if the user holds it. */
const STILL_AFTER_MS = 600;
let movedAt = Number.NEGATIVE_INFINITY;
let lastDrag = 0;
let slowDownTimer: ReturnType<typeof setTimeout> | undefined;

/** Whether the last frame was drawn fast and lacks details. They are added as soon as nothing moves any more. */
let lacksDetail = false;
/**
 * Each drag of the user has a number. This is the number of the drag during which a complete frame was last drawn, or 0
 * if the user dragged nothing then.
 */
let dragOfLastFrame = 0;

/**
 * Whether the next complete frame may lack details, because it is seen only for a moment: during playback, while the
 * playhead moves fast, or while the user drags something, such as a slider.
 *
 * The first complete frame of each drag has all details. It is the only complete frame that most brush strokes draw, so
 * the picture would otherwise flicker with each stroke. While layers are moved (`isMoving`), the renderer itself
 * decides which of them may lack details.
 */
function mayLackDetail(isMoving: boolean): boolean {
  const drag = dragNumber();
  const isDragged = drag > 0 && drag === dragOfLastFrame && !isMoving;
  dragOfLastFrame = drag;
  if (Engine.playing || Engine.isAlwaysBrief) return true;
  return !Engine.exporting && (playheadMotion.isFast || isDragged);
}

/** Draws the frame again if it lacks details. Call this when the playhead or a drag comes to rest. */
function addDetail(): void {
  if (lacksDetail) Engine._dirty = true;
}

/**
 * Runs when the playhead hasn't moved for a short time, even if the user still holds it. Clips whose file is open
 * then show their exact picture instead of a small preview picture.
 *
 * Clips whose file is closed wait until the playhead counts as still, because opening a file blocks the page. The
 * playhead counts as still when all requested preview pictures have arrived, or after `STILL_AFTER_MS`.
 */
function slowDown(): void {
  clearTimeout(slowDownTimer);
  const havePreviewsArrived = !hasPreviewRequests() || performance.now() - movedAt > STILL_AFTER_MS;
  if (playheadMotion.isFast || !havePreviewsArrived) slowDownTimer = setTimeout(slowDown, SLOW_AFTER_MS);
  else playheadMotion.isStill = true;
  playheadMotion.isFast = false;
  addDetail();
  Engine.syncMedia(Engine.playing);
}

function endPlayheadMotion(): void {
  clearTimeout(slowDownTimer);
  if (playheadMotion.isStill) return;
  Object.assign(playheadMotion, { isFast: false, isStill: true });
  addDetail();
  Engine.syncMedia(Engine.playing);
}

/**
 * Notes how the playhead moves. While the user drags it, its speed can't be measured reliably, since a busy page
 * handles the moves late. So a drag always counts as fast from its second move on.
 */
function notePlayheadMove(from: number, to: number): void {
  clearTimeout(slowDownTimer);
  if (Engine.playing) return;
  const now = performance.now();
  const drag = dragNumber();
  const goesOn =
    now - movedAt < SLOW_AFTER_MS && (playheadMotion.isFast || Math.abs(to - from) > FAST_MOVE_SECONDS);
  Object.assign(playheadMotion, { isFast: drag ? drag === lastDrag : goesOn, isStill: false });
  movedAt = now;
  lastDrag = drag;
  slowDownTimer = setTimeout(slowDown, drag ? STILL_AFTER_MS : SLOW_AFTER_MS);
}

App.on("drag:ended", () => {
  addDetail();
  if (playheadMotion.isStill) return;
  clearTimeout(slowDownTimer);
  if (playheadMotion.isFast) slowDown();
  else slowDownTimer = setTimeout(slowDown, SLOW_AFTER_MS);
});

let exportHolds = 0;
/** Composition time of the last drawn frame, in seconds. */
let shownAt = Number.NaN;

/**
 * Milliseconds after a partial redraw before the whole frame is redrawn. An earlier redraw would delay the next
 * stroke of a fast pen.
 */
const WHOLE_REDRAW_DELAY_MS = 300;
let wholeRedrawTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Lets the next animation frame redraw everything. Call this after only small parts of the frame were redrawn, for
 * example under a brush: through rounding, these parts may look slightly different from the rest.
 */
function requestWholeRedraw(): void {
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
      const { time } = App.state;
      moveTo(time, time <= Engine.maxTime());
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
      // Setting a canvas's size clears the canvas, even if the size stays the same.
      if (canvas[side] !== size) canvas[side] = size;
      if (canvas.style[side] !== `${pixels[side]}px`) canvas.style[side] = `${pixels[side]}px`;
    }
    Engine._dirty = true;
  },

  maxTime() {
    const { duration, fps } = App.project.comp;
    // The duration needn't be a whole number of frames, but the playhead is always on a frame.
    return util.timeOfFrame(Math.max(0, util.frameOf(duration, fps) - 1), fps);
  },

  render() {
    const scale = Engine.exporting ? 1 : Engine.proxyScale?.() || 1;
    if (scale !== Engine._scale) {
      Engine._scale = scale;
      Engine.syncSize();
    }
    // A frame without layers must call `beginFrame` too. Otherwise, the pictures of the frame before it would stay in
    // memory.
    beginFrame();
    const change = Engine._dirty;
    Engine._dirty = false;
    const t = App.state.time;
    const isSame = shownAt === t && !Engine.exporting;
    shownAt = t;
    const isMoving = isSame && change === MOVED;
    const drawAll = () => {
      if (scale === 1) Renderer.render(Engine.ctx, t);
      else Renderer.render(Engine.ctx, t, { scale });
    };
    const draw = () => {
      clearTimeout(wholeRedrawTimer);
      if (isSame && typeof change === "object") {
        // If the frame around the changed part lacks details, the part must lack them too (`isBrief`), or it would
        // stand out.
        const isDrawn = Renderer.within({ isBrief: lacksDetail }, () =>
          drawPart(Engine.ctx, change, t, scale),
        );
        if (isDrawn && !change.goesOn)
          wholeRedrawTimer = setTimeout(requestWholeRedraw, WHOLE_REDRAW_DELAY_MS);
        if (isDrawn) return;
      }
      // `Engine.isWhole` tells whether the frame shows all its pictures. It becomes false if some are still loading. A
      // partial redraw never sets it to true, since pictures may be missing elsewhere in the frame.
      Engine.isWhole = true;
      const isBrief = mayLackDetail(isMoving);
      const missing = Renderer.missingAfter(() => Renderer.within({ isBrief }, drawAll));
      lacksDetail = isBrief && missing !== "nothing";
    };
    const missing = Renderer.missingAfter(() => Renderer.within({ purpose: framePurpose(), isMoving }, draw));
    if (missing === "part") Engine.isWhole = false;
    App.emit("frame:rendered", { t });
  },

  seek: (requestedTime) => moveTo(requestedTime),

  play() {
    if (Engine.playing) return;
    endPlayheadMotion();
    playSteps.each((step) => step.run());
    Engine.getAudioCtx();
    Engine.resumeAudio(true);
    const atEnd = App.state.time >= Engine.maxTime() - 0.000001;
    setPlaying(true);
    chooseLead();
    restartClock(atEnd ? 0 : App.state.time);
    if (Engine.exporting || isReady()) start();
    else holdPlayback();
    App.emit("play:state", { playing: true });
  },

  pause() {
    endPlayheadMotion();
    const wasPlaying = Engine.playing;
    endHold();
    setPlaying(false);
    for (const layer of Project.allLayers()) {
      const element = App.layerMedia(layer);
      if (element) pauseElement(element);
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
    if (!exportHolds++) resetTaintedCanvases();
    Engine.exporting = true;
    Renderer.purpose = "film";
    let held = true;
    return () => {
      if (held && --exportHolds === 0) {
        Engine.exporting = false;
        Renderer.purpose = "whole";
      }
      held = false;
    };
  },
} satisfies Partial<EngineApi>;
