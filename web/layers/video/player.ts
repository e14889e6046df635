import { App } from "../../core/app";
import type { Layer, LayerRuntime } from "../../core/records";
import { showsWrong } from "../../engine/exact-picture";
import { openFilm } from "../../engine/film";
import { lookAway } from "../../engine/glimpses";
import { loadInTurn } from "../../engine/loading";
import { Media } from "../../engine/media/api";
import { tellDamaged, watchFile } from "../../engine/media/damage";
import { Engine } from "../../engine/playback/api";
import { VideoReverse } from "../../engine/reverse/api";
import { away, hand, isGoing } from "../../engine/seeking";
import { showNew } from "../on-show";

declare module "../../core/records" {
  interface LayerRuntime {
    /** The element has had a picture; it keeps the last one while it seeks. */
    pictured?: boolean;
    /** The picture of a time at which the element can't show it. */
    held?: { time: number; picture: ImageBitmap };
  }
}

/** A damaged place ends an element. Opened anew, it goes on elsewhere; milliseconds between two looks for that. */
const REOPEN = 300;

/** Decodes the picture on which the element rests, and shows it in the element's place. */
async function hold(rt: LayerRuntime, video: HTMLVideoElement): Promise<void> {
  const { currentTime: time, currentSrc: url } = video;
  if (rt.held?.time === time) return;
  const film = await openFilm(url);
  const frame = await film.at(time).finally(() => film.close());
  if (!frame) return;
  // A decoder's own frames are few, and this one may stay for long.
  const picture = await createImageBitmap(frame);
  frame.close();
  if (rt.video !== video || video.currentTime !== time) {
    picture.close();
    return;
  }
  rt.held?.picture.close();
  rt.held = { time, picture };
  showNew(rt);
}

App.on("layer:left", (rt) => {
  rt.held?.picture.close();
  delete rt.held;
});

async function correct(rt: LayerRuntime, video: HTMLVideoElement): Promise<void> {
  const rests = () => rt.video === video && video.paused && !video.seeking && !video.error;
  if (!rests() || rt.revReady?.() || !(await showsWrong(video)) || !rests()) return;
  await hold(rt, video);
}

/** Draws a parked element anew, and sees to it that its picture is that of its time. */
function showParked(rt: LayerRuntime): void {
  if (App.state.playing) return;
  showNew(rt);
  rt.correct?.();
}

/** Follows each new picture of the element, and shows the element itself once it has got to its place. */
function followPictures(rt: LayerRuntime, video: HTMLVideoElement): void {
  let isNew = false;
  const arrive = () => {
    if (isNew && !hand.hurries && !isGoing(video) && away.delete(video)) lookAway(video);
  };
  const next = () =>
    video.requestVideoFrameCallback(() => {
      isNew = true;
      arrive();
      showParked(rt);
      next();
    });
  next();
  video.addEventListener("seeking", () => {
    isNew = false;
  });
  // The picture may come before the element reports the seek, or after that.
  video.addEventListener("seeked", () => {
    arrive();
    showParked(rt);
  });
}

function reopenWhenBroken(rt: LayerRuntime, video: HTMLVideoElement, mediaId: unknown): void {
  let worked = false;
  video.addEventListener("loadeddata", () => {
    worked = true;
  });
  video.addEventListener("error", () => {
    // Without any picture so far, the file itself is unreadable.
    if (!worked) return;
    tellDamaged(Media.get(mediaId as string));
    hold(rt, video).catch(() => {});
    const { time } = App.state;
    const timer = setInterval(() => {
      const inUse = rt.video === video && video.error && video.src === Media.get(mediaId as string)?.url;
      if (inUse && App.state.time === time) return;
      clearInterval(timer);
      if (inUse) video.load();
    }, REOPEN);
  });
}

const sync = () => {
  if (Engine._started) Engine.syncMedia(Engine.playing);
};
let added: ReturnType<typeof setTimeout> | undefined;

/** The element that the engine keeps at the clip's file time. */
export function initPlayer({ id, rt, data }: Layer, url: string): void {
  const video = document.createElement("video");
  // With less, clips show their pictures too late after a cut, also when they are asked to read ahead before it.
  video.preload = "auto";
  video.playsInline = true;
  video.addEventListener("loadeddata", () => {
    rt.pictured = true;
    showNew(rt);
  });
  video.addEventListener("emptied", () => {
    rt.pictured = false;
  });
  video.addEventListener("loadedmetadata", sync);
  // Of some films the browser knows only at their end how long they are.
  video.addEventListener("durationchange", sync);
  rt.video = video;
  rt.correct = () => correct(rt, video).catch(() => {});
  reopenWhenBroken(rt, video, data.mediaId);
  followPictures(rt, video);
  watchFile(video);
  loadInTurn(video, url);
  // New clips near the playhead get their file soon.
  clearTimeout(added);
  added = setTimeout(sync);
  // Undo brings new layer objects to the same runtime part.
  rt.revReady = () => {
    const layer = App.findLayer(id);
    return Boolean(layer?.reverse) && VideoReverse.ready(layer!);
  };
}
