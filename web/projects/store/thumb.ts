import { App } from "../../core/app";
import { util } from "../../core/util";
import { isDrawing } from "../../engine/graphics";
import { Engine } from "../../engine/playback/api";
import { readShown } from "../../engine/playback/marked";
import { limited } from "../../engine/time-limit";

const WIDTH = 240;
const HEIGHT = 320;
const LONGEST_WAIT = 1000;

/** As wide as a card, unless that makes it too high. */
function scaled(w: number, h: number): [width: number, height: number] {
  const height = Math.max(1, Math.round((WIDTH * h) / w));
  return height > HEIGHT ? [Math.max(1, Math.round((HEIGHT * w) / h)), HEIGHT] : [WIDTH, height];
}

/** A card shows the film, not the note that it is loading. Nobody who leaves waits for it. */
export async function pictured(): Promise<void> {
  const { Engine, FrameStep, state } = App;
  if (!Engine.ctx || state.playing || Engine.exporting) return;
  await limited(FrameStep.settle(), LONGEST_WAIT, "").catch(() => {});
  if (Engine._dirty && !Engine.exporting) Engine.render();
}

export function thumb(): string | null {
  try {
    const { canvas } = Engine;
    // What stands in for a picture that is on its way would stay on the project's card.
    if (!canvas?.width || !canvas.height || Engine._dirty || !Engine.isWhole || !isDrawing()) return null;
    const [width, height] = scaled(canvas.width, canvas.height);
    return readShown(() => {
      const small = util.h("canvas", { width, height });
      small.getContext("2d")!.drawImage(canvas, 0, 0, width, height);
      return small.toDataURL("image/jpeg", 0.72);
    });
  } catch {
    return null;
  }
}
