import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { loadInTurn } from "../../engine/loading";

declare module "../../core/records" {
  interface LayerRuntime {
    /** The element has had a picture; it keeps the last one while it seeks. */
    pictured?: boolean;
  }
}

/** A parked element may get its picture after it has reported the seek. */
function followPictures(video: HTMLVideoElement): void {
  video.requestVideoFrameCallback(() => {
    if (!App.state.playing) App.Renderer.request();
    followPictures(video);
  });
}

/** The element that the engine keeps at the clip's file time. */
export function initPlayer({ id, rt }: Layer, url: string): void {
  const video = document.createElement("video");
  video.preload = "auto";
  video.playsInline = true;
  video.addEventListener("seeked", () => App.Renderer.request());
  video.addEventListener("loadeddata", () => {
    rt.pictured = true;
    App.Renderer.request();
  });
  video.addEventListener("emptied", () => {
    rt.pictured = false;
  });
  video.addEventListener("loadedmetadata", () => {
    if (App.Engine._started) App.Engine.syncMedia(App.Engine.playing);
  });
  followPictures(video);
  loadInTurn(video, url);
  rt.video = video;
  // Undo brings new layer objects to the same runtime part.
  rt.revReady = () => {
    const layer = App.findLayer(id);
    return Boolean(layer?.reverse) && App.VideoReverse.ready(layer!);
  };
}
