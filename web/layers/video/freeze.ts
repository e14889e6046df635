import { App } from "../../core/app";
import { type Bitmap, newBitmap, penOf } from "../../core/bitmap";
import type { Layer, LayerRuntime } from "../../core/records";
import { INTO_PICTURE, pictureElement, showPicture } from "../../engine/exact-picture";

declare module "../../core/records" {
  interface LayerRuntime {
    /** The picture of a freeze frame. */
    freezeCanvas?: Bitmap;
    /** Whether it has been captured. */
    freezeReady?(): boolean;
  }
}

const POLL = 50;
const POLLS = 150;

async function capture(rt: LayerRuntime, video: HTMLVideoElement, at: number): Promise<void> {
  video.addEventListener("loadeddata", () => App.Renderer.request());
  if ((await showPicture(video, at + INTO_PICTURE)) && video.videoWidth) {
    const canvas = newBitmap(video.videoWidth, video.videoHeight);
    penOf(canvas).drawImage(video, 0, 0);
    // The runtime part may serve another medium by now.
    if (rt.video === video) rt.freezeCanvas = canvas;
    // The film has served its purpose, and would go on taking memory.
    video.removeAttribute("src");
    video.load();
  }
  App.Renderer.request();
}

/** Takes the one picture that the clip shows. */
export function initFreeze({ rt, data, name }: Layer, url: string): void {
  const video = pictureElement(url);
  rt.video = video;
  rt.freezeReady = () => Boolean(rt.freezeCanvas);
  capture(rt, video, Math.max(0, Number(data.freezeAt) || 0)).catch((error) =>
    console.warn("Không lấy được khung hình dừng của", name, error),
  );
}

/** Completes when the picture is there, or after some seconds without one. */
export async function whenFrozen({ rt }: Layer): Promise<void> {
  for (let i = 0; i < POLLS && !rt.freezeReady?.(); i++) {
    await new Promise((resolve) => setTimeout(resolve, POLL));
  }
}
