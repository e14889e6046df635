import { App } from "../../core/app";
import { setTitlePrefix } from "../../shell/title";
import { ExportKeepAlive, type ExportKeepAliveApi, type KeepAliveHandle } from "./api";

const TICK_MS = 32;
const MAX_YIELD_MS = 800;
const MAX_TASK_MS = 40;
const TICKER = `setInterval(() => postMessage(0), ${TICK_MS})`;

const channel = new MessageChannel();
const turns: (() => void)[] = [];
channel.port1.onmessage = () => turns.shift()?.();

/** A worker whose timer continues while the page is hidden. Hidden pages get few timers and no animation frames. */
let ticker: Worker | null = null;
let ticks: (() => void)[] = [];

function startTicker(): void {
  if (ticker) return;
  try {
    const url = URL.createObjectURL(new Blob([TICKER], { type: "text/javascript" }));
    ticker = new Worker(url);
    URL.revokeObjectURL(url);
    ticker.onmessage = () => {
      const due = ticks;
      ticks = [];
      for (const tick of due) tick();
    };
  } catch {
    // If the browser can't start the worker, the export uses the page's own timers. They are slower while the page is
    // hidden.
  }
}

function stopTicker(): void {
  ticker?.terminate();
  ticker = null;
  ticks = [];
}

/**
 * Lets the page handle input and drawing. Never waits for an animation frame, since there are none while the page is
 * hidden.
 */
export function yieldUI(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, MAX_YIELD_MS);
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    turns.push(end);
    channel.port2.postMessage(0);
    startTicker();
    ticks.push(end);
  });
}

/**
 * Returns a function that lets the page handle events, but only if the page has been blocked for at least
 * `MAX_TASK_MS`.
 */
export function breather(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < MAX_TASK_MS) return undefined;
    return yieldUI().then(() => {
      since = performance.now();
    });
  };
}

type Release = () => unknown;

/** Holds a browser lock, which prevents the browser from suspending the page. */
function holdLock(until: AbortSignal): void {
  const held = () =>
    new Promise<void>((resolve) => {
      if (until.aborted) resolve();
      until.addEventListener("abort", () => resolve());
    });
  navigator.locks?.request("svl-xuat-video", { signal: until }, held).catch(() => {});
}

/** Plays an inaudible tone, because browsers slow down hidden pages far less while they play sound. */
function playTone(): Release {
  const context = new AudioContext();
  const tone = new OscillatorNode(context, { frequency: 40 });
  tone.connect(new GainNode(context, { gain: 0.00003 })).connect(context.destination);
  tone.start();
  const resume = () => {
    if (!document.hidden && context.state !== "running") context.resume().catch(() => {});
  };
  context.resume().catch(() => {});
  document.addEventListener("visibilitychange", resume);
  return () => {
    document.removeEventListener("visibilitychange", resume);
    tone.stop();
    return context.close();
  };
}

async function keepScreenOn(until: AbortSignal): Promise<void> {
  const lock = await navigator.wakeLock?.request("screen");
  if (until.aborted) await lock?.release();
  else until.addEventListener("abort", () => void lock?.release().catch(() => {}));
}

/** Tells the user that the film is finished, even if another window is open. */
function announce(message: string): void {
  setTitlePrefix(`✓ ${message} — `);
  const seen = () => {
    if (document.hidden) return;
    document.removeEventListener("visibilitychange", seen);
    setTitlePrefix("");
  };
  document.addEventListener("visibilitychange", seen);
  try {
    if (globalThis.Notification?.permission === "granted") new Notification(App.title, { body: message });
  } catch {
    // Some devices allow notifications only from service workers.
  }
}

function hold(): KeepAliveHandle {
  const ended = new AbortController();
  let stopTone: Release | null = null;
  startTicker();
  holdLock(ended.signal);
  if (!ExportKeepAlive.noAudio) {
    try {
      stopTone = playTone();
    } catch {
      // The inaudible tone only keeps the browser from slowing down the page while its window is hidden. The export
      // works without the tone too.
    }
  }
  keepScreenOn(ended.signal).catch(() => {});
  return {
    progress: (fraction) => setTitlePrefix(`(${Math.round(fraction * 100)}%) Đang xuất video — `),
    stop(doneMessage) {
      ended.abort();
      stopTone?.();
      stopTicker();
      setTitlePrefix("");
      if (doneMessage && document.hidden) announce(doneMessage);
    },
  };
}

const members: ExportKeepAliveApi = {
  off: false,
  noAudio: false,
  start: () => (ExportKeepAlive.off ? { progress() {}, stop() {} } : hold()),
};

Object.assign(ExportKeepAlive, members);
