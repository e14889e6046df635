import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { VideoDecodeSource } from "../decode/api";
import { fileAt } from "../decode/input";
import { SEEK_OFFSET_SECONDS } from "../exact-picture";
import { mayRead, replacementSignal } from "../exchange";
import { hasCard } from "../gpu";
import { currentFile } from "../media/moved";
import { Renderer } from "../renderer/api";
import { playheadMotion } from "../seeking";
import { nearestPreview, storePreview } from "./kept";
import type { Answer, Order, PreviewRequest } from "./orders";

/**
 * A clip's request for a preview picture.
 *
 * Media elements are slow to open a file and to seek, and both block the page. So while the playhead is dragged, and
 * until a clip's element has reached its place, the clip shows small preview pictures. A worker decodes them with one
 * decoder per film. The nearest stored picture is shown first and soon replaced by the right one.
 */
interface ClipRequest {
  number: number;
  url: string;
  time: number;
  /** When the clip first needed a preview picture (`performance.now()`). */
  neededSince: number;
  /** When the clip last requested a preview picture (`performance.now()`). */
  requestedAt: number;
}
const requests = new Map<object, ClipRequest>();
let lastClipNumber = 0;

/** Milliseconds without a request after which the worker is closed. */
const IDLE_TIMEOUT_MS = 5000;
let idleTimer: ReturnType<typeof setTimeout> | undefined;
let worker: Promise<Worker> | undefined;
/** Films that were sent to the worker, by URL. */
const sentFilms = new Map<string, Promise<void>>();
/** Films that the worker can't decode, by URL. Only media elements can show them. */
const undecodableFilms = new Set<string>();

/** A preview that is more than this many seconds from the requested time isn't shown. */
const MAX_DISTANCE_SECONDS = 10;
/**
 * To reach the requested picture, the decoder must also decode pictures before it. One of these is shown if it is at
 * least this many seconds nearer to the requested time than the picture shown so far.
 *
 * `moving`: while the playhead is dragged. `jump`: after a single jump of the playhead.
 */
const MIN_GAIN_SECONDS = { moving: 0.5, jump: 2 };
/** Speed of the playhead, in film seconds per second, that no decoder keeps up with. */
const MAX_DECODED_SPEED = 6;
/**
 * While the playhead moves fast, only a rough preview is requested. The exact picture is requested this many
 * milliseconds later, when the playhead has probably slowed down.
 */
const SLOWED_DOWN_MS = 80;
/**
 * When a clip comes into view, the viewer waits up to this many milliseconds for the clip's first picture. Until
 * then, it keeps showing the previous frame.
 */
const FIRST_PICTURE_TIMEOUT_MS = 500;

function finish({ clipNumber, time }: PreviewRequest): void {
  for (const [clip, request] of requests)
    if (request.number === clipNumber && request.time === time) requests.delete(clip);
}

function refuse(film: string): void {
  undecodableFilms.add(film);
  for (const [clip, { url }] of requests) if (url === film) requests.delete(clip);
}

function answered({ data }: MessageEvent<Answer>): void {
  if ("done" in data) finish(data.done);
  else {
    if ("refused" in data) refuse(data.refused);
    else storePreview(data.url, data);
    Renderer.request();
  }
  startIdleTimeout();
}

async function start(): Promise<Worker> {
  const { default: GlimpseWorker } = await import("./worker?worker&inline");
  await mayRead();
  const started = new GlimpseWorker();
  started.onmessage = answered;
  started.onerror = (event) => {
    event.preventDefault();
    for (const { url } of requests.values()) undecodableFilms.add(url);
    stop();
  };
  // The worker may read a media file at any time, but a file can't be replaced while it is being read. So the worker
  // is stopped before a file is replaced.
  replacementSignal().addEventListener("abort", stop, { once: true });
  return started;
}

function stop(): void {
  clearTimeout(idleTimer);
  worker?.then((one) => one.terminate());
  worker = undefined;
  sentFilms.clear();
  requests.clear();
}

/**
 * Starts the idle timeout, unless a request is pending. A slow computer may need longer than the timeout for one
 * picture, and the worker must not be stopped meanwhile.
 */
function startIdleTimeout(): void {
  clearTimeout(idleTimer);
  if (!requests.size) idleTimer = setTimeout(stop, IDLE_TIMEOUT_MS);
}

async function send(order: Order): Promise<void> {
  worker ??= start();
  (await worker).postMessage(order);
  startIdleTimeout();
}

async function sendFilm(url: string): Promise<void> {
  await send({ url, file: currentFile(await fileAt(url)), hasCard: hasCard() });
}

async function ask(request: ClipRequest, isFast: boolean): Promise<void> {
  const { number: clipNumber, url, time } = request;
  const introduced = sentFilms.get(url) ?? sendFilm(url);
  sentFilms.set(url, introduced);
  await introduced;
  if (![...requests.values()].includes(request)) return;
  const stride = playheadMotion.isFast ? MIN_GAIN_SECONDS.moving : MIN_GAIN_SECONDS.jump;
  await send({
    request: { clipNumber, url, time, nearest: nearestPreview(url, time)?.time ?? null, stride, isFast },
  });
  if (isFast) setTimeout(() => ask(request, false).catch(() => refuse(url)), SLOWED_DOWN_MS);
}

export const canPreview = (url: string): boolean =>
  VideoDecodeSource.supported() && !undecodableFilms.has(url);

/**
 * Returns the time for which to request a clip's preview picture, in seconds from the start of the media file.
 *
 * Adds `SEEK_OFFSET_SECONDS` to `fileTime`, so that rounding doesn't select the previous picture. A time after the
 * end of the file is replaced by the end, so that the last picture is shown.
 */
export function previewTime(layer: Layer, fileTime: number): number {
  const length = App.layerType(layer)?.mediaDuration?.(layer) || Number.POSITIVE_INFINITY;
  return Math.min(fileTime + SEEK_OFFSET_SECONDS, length);
}

/** Returns the stored preview picture nearest to a time of the film, in seconds; null if none is near enough. */
export function previewAt(url: string, time: number): ImageBitmap | null {
  const found = nearestPreview(url, time);
  return found && Math.abs(found.time - time) < MAX_DISTANCE_SECONDS ? found.picture : null;
}

/**
 * Requests the preview picture that a film shows `time` seconds after its start. `element`: the clip's media element. A
 * new request replaces the element's earlier one.
 */
export function requestPreview(element: object, url: string, time: number): void {
  const earlierRequest = requests.get(element);
  if (earlierRequest?.url === url && earlierRequest.time === time) return;
  const requestedAt = performance.now();
  const request = {
    number: earlierRequest?.number ?? ++lastClipNumber,
    url,
    time,
    neededSince: earlierRequest?.neededSince ?? requestedAt,
    requestedAt,
  };
  requests.set(element, request);
  const isFast =
    playheadMotion.isFast &&
    (!earlierRequest ||
      Math.abs(time - earlierRequest.time) >
        (MAX_DECODED_SPEED * (requestedAt - earlierRequest.requestedAt)) / 1000);
  ask(request, isFast).catch(() => refuse(url));
}

export function cancelPreview(element: object): void {
  const request = requests.get(element);
  if (!request) return;
  requests.delete(element);
  send({ cancelledClip: request.number });
}

export const hasPreviewRequests = (): boolean => requests.size > 0;

/**
 * Whether a clip in view has no preview picture yet but will probably get one soon. Until then, the viewer can keep
 * showing the previous frame.
 */
export function awaitsFirstPicture(): boolean {
  const now = performance.now();
  return [...requests.values()].some(
    ({ url, time, neededSince }) =>
      now - neededSince < FIRST_PICTURE_TIMEOUT_MS && canPreview(url) && !previewAt(url, time),
  );
}

App.on("media:released", () => {
  stop();
  undecodableFilms.clear();
});
