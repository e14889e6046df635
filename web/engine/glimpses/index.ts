import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { VideoDecodeSource } from "../decode/api";
import { fileAt } from "../decode/input";
import { INTO_PICTURE } from "../exact-picture";
import { mayRead, untilExchange } from "../exchange";
import { whereNow } from "../media/moved";
import { Renderer } from "../renderer/api";
import { hand } from "../seeking";
import { keep, nearest } from "./kept";
import type { Answer, Order, Wish } from "./orders";

/**
 * Small pictures of films at once, near the place that was asked for and soon the right one. A media element needs long to
 * open its file and for each seek, both in the page's time, and every clip has its own. So while the playhead is dragged,
 * and until an element has got to its place, one decoder for each film serves all clips, away from the page.
 */
interface Look {
  number: number;
  url: string;
  time: number;
  /** When the clip came into view, and when it was last asked for. */
  since: number;
  at: number;
}
const looks = new Map<object, Look>();
let count = 0;

/** Milliseconds for which the decoders wait for the next drag. */
const IDLE = 5000;
let idle: ReturnType<typeof setTimeout> | undefined;
let worker: Promise<Worker> | undefined;
/** Films that the worker knows, and those of which only media elements can show pictures. */
const known = new Map<string, Promise<void>>();
const refused = new Set<string>();

/** A picture farther away, in seconds, shows something else. */
const FAR = 10;
/** Seconds between pictures on the way, under a moving hand and for one that has jumped. */
const STRIDES = { moving: 0.5, jump: 2 };
/** Seconds of a film in a second that no decoder keeps up with, and the milliseconds after which the hand has slowed down. */
const FAST = 6;
const SLOWER = 80;
/** So long a frame waits for the first picture of a clip, in milliseconds. */
const PATIENCE = 500;

function finish({ who, time }: Wish): void {
  for (const [asker, look] of looks) if (look.number === who && look.time === time) looks.delete(asker);
}

function refuse(film: string): void {
  refused.add(film);
  for (const [asker, { url }] of looks) if (url === film) looks.delete(asker);
}

function answered({ data }: MessageEvent<Answer>): void {
  if ("done" in data) finish(data.done);
  else {
    if ("refused" in data) refuse(data.refused);
    else keep(data.url, data);
    Renderer.request();
  }
  waitForMore();
}

async function start(): Promise<Worker> {
  const { default: GlimpseWorker } = await import("./worker?worker&inline");
  await mayRead();
  const started = new GlimpseWorker();
  started.onmessage = answered;
  started.onerror = (event) => {
    event.preventDefault();
    for (const { url } of looks.values()) refused.add(url);
    stop();
  };
  // It reads the files in its own time, and none of them may be open while one is replaced.
  untilExchange().addEventListener("abort", stop, { once: true });
  return started;
}

function stop(): void {
  clearTimeout(idle);
  worker?.then((one) => one.terminate());
  worker = undefined;
  known.clear();
  looks.clear();
}

/** A slow computer may take long for a picture: the time counts from when nobody waits for one. */
function waitForMore(): void {
  clearTimeout(idle);
  if (!looks.size) idle = setTimeout(stop, IDLE);
}

async function send(order: Order): Promise<void> {
  worker ??= start();
  (await worker).postMessage(order);
  waitForMore();
}

async function introduce(url: string): Promise<void> {
  await send({ url, file: whereNow(await fileAt(url)) });
}

async function ask(look: Look, isFast: boolean): Promise<void> {
  const { number: who, url, time } = look;
  const introduced = known.get(url) ?? introduce(url);
  known.set(url, introduced);
  await introduced;
  if (![...looks.values()].includes(look)) return;
  const stride = hand.hurries ? STRIDES.moving : STRIDES.jump;
  await send({ wish: { who, url, time, nearest: nearest(url, time)?.time ?? null, stride, isFast } });
  if (isFast) setTimeout(() => ask(look, false).catch(() => refuse(url)), SLOWER);
}

export const canGlimpse = (url: string): boolean => VideoDecodeSource.supported() && !refused.has(url);

/** Where a clip looks into its file; behind the end its last picture stays. */
export function glimpseTime(layer: Layer, fileTime: number): number {
  const length = App.layerType(layer)?.mediaDuration?.(layer) || Number.POSITIVE_INFINITY;
  return Math.min(fileTime + INTO_PICTURE, length);
}

/** Of a film near a file time; null while there is none. */
export function glimpse(url: string, time: number): ImageBitmap | null {
  const found = nearest(url, time);
  return found && Math.abs(found.time - time) < FAR ? found.picture : null;
}

/** Asks for the picture at a file time. Whoever asks gives up what it asked for before. */
export function lookAt(who: object, url: string, time: number): void {
  const before = looks.get(who);
  if (before?.url === url && before.time === time) return;
  const at = performance.now();
  const look = { number: before?.number ?? ++count, url, time, since: before?.since ?? at, at };
  looks.set(who, look);
  const isFast = hand.hurries && (!before || Math.abs(time - before.time) > (FAST * (at - before.at)) / 1000);
  ask(look, isFast).catch(() => refuse(url));
}

export function lookAway(who: object): void {
  const look = looks.get(who);
  if (!look) return;
  looks.delete(who);
  send({ away: look.number });
}

export const isLooking = (): boolean => looks.size > 0;

/** A clip is about to get its first picture: the frame on show can stay until then. */
export function isAwaited(): boolean {
  const now = performance.now();
  return [...looks.values()].some(
    ({ url, time, since }) => now - since < PATIENCE && canGlimpse(url) && !glimpse(url, time),
  );
}

App.on("media:released", () => {
  stop();
  refused.clear();
});
