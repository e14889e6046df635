import { App } from "../../core/app";
import type { Layer, LayerRuntime } from "../../core/records";
import { VideoDecodeSource } from "../../engine/decode/api";
import { showsWrongPicture, watchReach } from "../../engine/exact-picture";
import { type Film, openFilm } from "../../engine/film";
import { loadInTurn } from "../../engine/loading";
import { Media } from "../../engine/media/api";
import { tellDamaged, watchFile } from "../../engine/media/damage";
import { Engine } from "../../engine/playback/api";
import { cancelPreview } from "../../engine/previews";
import { VideoReverse } from "../../engine/reverse/api";
import { hasPendingSeek, notAtPlayhead, playheadMotion, targetOf, unreachedTime } from "../../engine/seeking";
import { redrawIfNeeded } from "../on-show";

declare module "../../core/records" {
  interface LayerRuntime {
    /** Whether the video element has shown a picture. It keeps showing the last one while seeking. */
    pictured?: boolean;
    /** A separately decoded picture for a time at which the video element can't show one. */
    held?: { time: number; picture: ImageBitmap };
  }
}

/**
 * Milliseconds between two checks whether the playhead has left the damaged part of a film. The video element failed
 * there, and is opened again afterwards.
 */
const REOPEN_CHECK_MS = 300;

/**
 * Decodes the picture at `time` and shows it instead of the video element, unless the picture is no longer wanted by
 * then.
 */
async function showInstead(
  rt: LayerRuntime,
  film: Film,
  time: number,
  isWanted: () => boolean,
): Promise<boolean> {
  const frame = await film.at(time);
  if (!frame) return false;
  // Copy the frame. A decoder only has a few frames of its own, and this one may be shown for long.
  const picture = await createImageBitmap(frame);
  frame.close();
  if (!isWanted()) {
    picture.close();
    return false;
  }
  rt.held?.picture.close();
  rt.held = { time, picture };
  redrawIfNeeded(rt);
  return true;
}

/**
 * Decodes the picture that the video element should show, and shows the decoded picture instead of the element's own
 * one.
 */
async function showDecoded(rt: LayerRuntime, video: HTMLVideoElement): Promise<void> {
  const { currentSrc: url } = video;
  const time = targetOf(video);
  if (rt.held?.time === time) return;
  const film = await openFilm(url);
  const isWanted = () => rt.video === video && targetOf(video) === time;
  await showInstead(rt, film, time, isWanted).finally(() => film.close());
}

/**
 * Some browsers can't seek to every time of a video file. While the playhead is at such a time, this function decodes
 * the picture from the file itself, and shows it instead of the video element's picture. During playback, the file
 * (`film`) stays open for the next picture.
 */
async function followUnreached(rt: LayerRuntime, video: HTMLVideoElement): Promise<void> {
  const url = video.currentSrc;
  const isWanted = () => rt.video === video && unreachedTime(video) !== undefined && !rt.revReady?.();
  let film = await openFilm(url);
  try {
    for (let last = 0; isWanted(); ) {
      const time = unreachedTime(video)!;
      if (time === rt.held?.time) {
        if (!App.state.playing) return;
        await new Promise(requestAnimationFrame);
        continue;
      }
      if (time < last) {
        // A film can only be read forwards, so open it again to show an earlier picture.
        film.close();
        film = await openFilm(url);
      }
      last = time;
      if (!(await showInstead(rt, film, time, isWanted))) return;
    }
  } finally {
    film.close();
  }
}

const following = new WeakMap<HTMLVideoElement, Promise<void>>();

async function showUnreached(rt: LayerRuntime, video: HTMLVideoElement): Promise<void> {
  if (rt.revReady?.() || (rt.held && rt.held.time === unreachedTime(video))) return;
  const running = following.get(video) ?? followUnreached(rt, video).finally(() => following.delete(video));
  following.set(video, running);
  await running;
}

App.on("layer:left", (rt) => {
  rt.held?.picture.close();
  delete rt.held;
});

async function correct(rt: LayerRuntime, video: HTMLVideoElement): Promise<void> {
  if (unreachedTime(video) !== undefined && !video.error) {
    await showUnreached(rt, video);
    return;
  }
  const rests = () => rt.video === video && video.paused && !video.seeking && !video.error;
  if (!rests() || rt.revReady?.() || !(await showsWrongPicture(video)) || !rests()) return;
  await showDecoded(rt, video);
}

/**
 * Draws a new frame when a paused video element has a new picture, and checks that the picture belongs to the
 * element's current time.
 */
function redrawPaused(rt: LayerRuntime): void {
  if (App.state.playing) return;
  redrawIfNeeded(rt);
  rt.showRightPicture?.();
}

/**
 * Draws a new frame whenever the video element has a new picture. Until the element has reached its target time, a
 * preview is shown instead of it.
 */
function followPictures(rt: LayerRuntime, video: HTMLVideoElement): void {
  let isNew = false;
  const showElement = () => {
    if (isNew && !playheadMotion.isFast && !hasPendingSeek(video) && notAtPlayhead.delete(video))
      cancelPreview(video);
  };
  const next = () =>
    video.requestVideoFrameCallback(() => {
      isNew = true;
      showElement();
      redrawPaused(rt);
      next();
    });
  next();
  video.addEventListener("seeking", () => {
    isNew = false;
  });
  // The browser may deliver the new picture before or after the "seeked" event, so `showElement` is called in both
  // cases.
  video.addEventListener("seeked", () => {
    showElement();
    redrawPaused(rt);
  });
}

/**
 * Whether the film is damaged at `time`. An error of the video element doesn't prove this: browsers also fail after
 * seeks to some keyframes of intact films, namely if pictures before the keyframe depend on it.
 */
async function isDamagedAt(url: string, time: number): Promise<boolean> {
  const source = await VideoDecodeSource.open(url);
  if (!source) return true;
  try {
    await source.frameAt(time);
    return source.damaged;
  } catch {
    return true;
  } finally {
    source.close();
  }
}

function reopenWhenBroken(rt: LayerRuntime, video: HTMLVideoElement, mediaId: unknown): void {
  let hasLoaded = false;
  video.addEventListener("loadeddata", () => {
    hasLoaded = true;
  });
  video.addEventListener("error", () => {
    // If the element has never shown a picture, the browser can't play the file at all. Opening it again would be
    // useless.
    if (!hasLoaded) return;
    const item = Media.get(mediaId as string);
    isDamagedAt(video.currentSrc, video.currentTime).then((isDamaged) => {
      if (isDamaged) tellDamaged(item);
    });
    let shownTime: number | undefined;
    const show = () => {
      if (shownTime === targetOf(video)) return;
      shownTime = targetOf(video);
      showDecoded(rt, video).catch(() => {});
    };
    show();
    const { time } = App.state;
    const timer = setInterval(() => {
      const inUse = rt.video === video && video.error && video.src === Media.get(mediaId as string)?.url;
      if (inUse && App.state.time === time) {
        // The failed video element can't seek any more. If it should show another time now, `show` decodes the picture
        // for this time.
        show();
        return;
      }
      clearInterval(timer);
      if (inUse) video.load();
    }, REOPEN_CHECK_MS);
  });
}

const syncVideos = () => {
  if (Engine._started) Engine.syncMedia(Engine.playing);
};
let isSyncDue = false;

/**
 * Lets the engine move all video elements to the times that the playhead requires. Several events in a row cause only
 * one update, because it takes a while in large projects.
 */
function syncVideosSoon(): void {
  if (isSyncDue) return;
  isSyncDue = true;
  setTimeout(() => {
    isSyncDue = false;
    syncVideos();
  });
}

/** Creates the video element of a clip. The engine keeps it at the clip's current time. */
export function initPlayer({ id, rt, data }: Layer, url: string): void {
  const video = document.createElement("video");
  // With a lower setting, clips would show their first picture too late after a cut, even if they are loaded in
  // advance.
  video.preload = "auto";
  video.playsInline = true;
  video.addEventListener("loadeddata", () => {
    rt.pictured = true;
    redrawIfNeeded(rt);
  });
  video.addEventListener("emptied", () => {
    rt.pictured = false;
  });
  video.addEventListener("loadedmetadata", syncVideosSoon);
  // For some films the browser only knows the duration after it has reached their end. Then synchronise the video with
  // the playhead again.
  video.addEventListener("durationchange", syncVideosSoon);
  rt.video = video;
  rt.showRightPicture = () => correct(rt, video).catch(() => {});
  reopenWhenBroken(rt, video, data.mediaId);
  followPictures(rt, video);
  watchReach(video, syncVideos);
  watchFile(video);
  loadInTurn(video, url);
  // When a project is opened, many clips are created at once. After the last one, let the engine load the video files
  // near the playhead.
  syncVideosSoon();
  // Undo replaces the layer object but keeps its runtime data (`rt`). So find the present layer by its id.
  rt.revReady = () => {
    const layer = App.findLayer(id);
    return Boolean(layer?.reverse) && VideoReverse.ready(layer!);
  };
}
