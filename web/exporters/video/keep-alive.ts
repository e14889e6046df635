import { App } from "../../core/app";
import { setTitlePrefix } from "../../shell/title";
import { ExportKeepAlive, type ExportKeepAliveApi, type KeepAliveHandle } from "./api";

const TICK = 32;
const LONGEST_YIELD = 800;
const LONGEST_TASK = 40;
const TICKER = `setInterval(() => postMessage(0), ${TICK})`;

const channel = new MessageChannel();
const turns: (() => void)[] = [];
channel.port1.onmessage = () => turns.shift()?.();

/** Hidden pages get few timers and no animation frames; the timers of workers go on. */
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
    // The other ways to wait remain.
  }
}

function stopTicker(): void {
  ticker?.terminate();
  ticker = null;
  ticks = [];
}

/** Lets the page work: input, drawing, the cancel button. Never waits for an animation frame. */
export function yieldUI(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, LONGEST_YIELD);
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

/** Waits only when the page has had to wait for long. */
export function breather(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < LONGEST_TASK) return undefined;
    return yieldUI().then(() => {
      since = performance.now();
    });
  };
}

type Release = () => unknown;

/** While it is held, the browser does not put the page to sleep. */
function holdLock(until: AbortSignal): void {
  const held = () =>
    new Promise<void>((resolve) => {
      if (until.aborted) resolve();
      until.addEventListener("abort", () => resolve());
    });
  navigator.locks?.request("svl-xuat-video", { signal: until }, held).catch(() => {});
}

/** Pages that play sound are slowed down far less. Nobody hears this one. */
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

/** What to tell someone who looks at another window. */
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
    // Some devices allow notifications only from their own services.
  }
}

function hold(): KeepAliveHandle {
  const ended = new AbortController();
  let silence: Release | null = null;
  startTicker();
  holdLock(ended.signal);
  if (!ExportKeepAlive.noAudio) {
    try {
      silence = playTone();
    } catch {
      // Without sound the export is only slower in a hidden window.
    }
  }
  keepScreenOn(ended.signal).catch(() => {});
  return {
    progress: (fraction) => setTitlePrefix(`(${Math.round(fraction * 100)}%) Đang xuất video — `),
    stop(doneMessage) {
      ended.abort();
      silence?.();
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
