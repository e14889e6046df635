import { App } from "../../core/app";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { Engine } from "../../engine/playback/api";
import { limited } from "../../engine/time-limit";
import { isDecoding } from "../../layers/decoded";

const WIDTH = 240;
const HEIGHT = 320;
const LONGEST_WAIT = 1000;

/** As wide as a card, unless that makes it too high. */
function scaled(w: number, h: number): [width: number, height: number] {
  const height = Math.max(1, Math.round((WIDTH * h) / w));
  return height > HEIGHT ? [Math.max(1, Math.round((HEIGHT * w) / h)), HEIGHT] : [WIDTH, height];
}

/** Everything that the frame shows has its picture; what stands in for it would stay on the project's card. */
function complete(): boolean {
  let all = !isDecoding();
  Engine.walkMedia((layer, { t, active }) => {
    const type = App.layerType(layer);
    const waits = active && layer.visible && type?.mediaKind && !Media.get(layer.data.mediaId)?.missing;
    if (waits && type.picture) all &&= type.picture(layer, t) !== null;
  });
  return all;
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
    if (!canvas?.width || !canvas.height || Engine._dirty || !complete()) return null;
    const [width, height] = scaled(canvas.width, canvas.height);
    const small = util.h("canvas", { width, height });
    small.getContext("2d")!.drawImage(canvas, 0, 0, width, height);
    return small.toDataURL("image/jpeg", 0.72);
  } catch {
    return null;
  }
}
