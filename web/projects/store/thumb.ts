import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { FrameStep } from "../../engine/frame-step/api";
import { isDrawing } from "../../engine/graphics";
import { Engine } from "../../engine/playback/api";
import { readDisplayedFrame } from "../../engine/playback/marked";

const MAX_WIDTH = 240;
const MAX_HEIGHT = 320;
const MAX_WAIT_MS = 1000;

/** Returns the thumbnail's size: as wide as a project card, or narrower if it would be too high. */
function scaled(w: number, h: number): [width: number, height: number] {
  const height = Math.max(1, Math.round((MAX_WIDTH * h) / w));
  return height > MAX_HEIGHT
    ? [Math.max(1, Math.round((MAX_HEIGHT * w) / h)), MAX_HEIGHT]
    : [MAX_WIDTH, height];
}

async function loadPicture(): Promise<void> {
  const shown = new Set<Layer>();
  Engine.walkMedia((layer, { active }) => active && shown.add(layer));
  await FrameStep.whenReady([...shown]);
  // Loading may take long. An export that has begun meanwhile prepares its own frames and must not be disturbed.
  if (!Engine.exporting) await FrameStep.settle();
}

/**
 * Waits until the displayed picture has finished loading, at most a second, so that the thumbnail doesn't show a
 * loading message.
 */
export async function untilPictureLoaded(): Promise<void> {
  const { Engine, state } = App;
  if (!Engine.ctx || state.playing || Engine.exporting) return;
  // The user may be waiting for the home screen, so limit the waiting time, even if pictures are still loading. If the
  // picture isn't complete by then, the thumbnail follows with a later save.
  const timeout = new Promise((resolve) => setTimeout(resolve, MAX_WAIT_MS));
  await Promise.race([loadPicture().catch(() => {}), timeout]);
  if (Engine._dirty && !Engine.exporting) Engine.render();
}

/**
 * Whether the viewer shows a finished picture. While parts of the picture are still loading, a thumbnail would show
 * their placeholders on the project's card.
 */
export function isPictureWhole(): boolean {
  const { canvas, _dirty, isWhole } = Engine;
  return Boolean(canvas?.width && canvas.height) && !_dirty && isWhole && isDrawing();
}

export function thumb(): string | null {
  try {
    if (!isPictureWhole()) return null;
    const { canvas } = Engine;
    const [width, height] = scaled(canvas.width, canvas.height);
    return readDisplayedFrame(() => {
      const small = util.h("canvas", { width, height });
      small.getContext("2d")!.drawImage(canvas, 0, 0, width, height);
      return small.toDataURL("image/jpeg", 0.72);
    });
  } catch {
    return null;
  }
}
