import { type Bitmap, newBitmap, penOf } from "../../core/bitmap";
import type { Layer, LayerRuntime } from "../../core/records";
import { SEEK_OFFSET_SECONDS } from "../../engine/exact-picture";
import { openFilm, pictureSize } from "../../engine/film";
import { failedAt } from "../../engine/media/damage";
import { redrawIfNeeded } from "../on-show";

declare module "../../core/records" {
  interface LayerRuntime {
    /** Picture of a freeze frame. */
    freezeCanvas?: Bitmap;
    /** Whether the picture of the freeze frame was captured. */
    freezeReady?(): boolean;
  }
}

const POLL_MS = 50;
const MAX_POLLS = 150;

async function capture(rt: LayerRuntime, url: string, at: number): Promise<void> {
  const { freezeReady } = rt;
  const film = await openFilm(url);
  const picture = await film.at(at + SEEK_OFFSET_SECONDS).finally(() => film.close());
  // The layer may have got another file while the picture was being decoded.
  if (picture && rt.freezeReady === freezeReady) {
    const [width, height] = pictureSize(picture);
    const canvas = newBitmap(width, height);
    penOf(canvas).drawImage(picture, 0, 0, width, height);
    rt.freezeCanvas = canvas;
  }
  picture?.close();
  redrawIfNeeded(rt);
}

/** Captures the single picture that a frozen clip shows. */
export function initFreeze({ rt, data, name }: Layer, url: string): void {
  rt.freezeReady = () => Boolean(rt.freezeCanvas);
  capture(rt, url, Math.max(0, Number(data.freezeAt) || 0)).catch((error) => {
    console.warn("Không lấy được khung hình dừng của", name, error);
    return failedAt(url);
  });
}

/** Resolves when the picture of a freeze frame has been read from its video, or after some seconds if that fails. */
export async function whenFrozen({ rt }: Layer): Promise<void> {
  for (let i = 0; i < MAX_POLLS && !rt.freezeReady?.(); i++) {
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
}
