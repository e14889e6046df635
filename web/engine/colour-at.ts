import { util } from "../core/util";
import { Inplace } from "../model/inplace/api";
import { Engine } from "./playback/api";
import { readShown } from "./playback/marked";

/** The browser moves a canvas away from the graphics card when its pixels are read often: a small one goes instead. */
let probe: OffscreenCanvasRenderingContext2D | null = null;

/** The colour of the frame drawn last under a point of the edited composition; null beside the frame. */
export function colourAt(x: number, y: number): string | null {
  const { canvas, _scale } = Engine;
  const shown = Inplace.toHost(x, y);
  const [px, py] = [Math.floor(shown.x * (_scale || 1)), Math.floor(shown.y * (_scale || 1))];
  if (!(px >= 0 && py >= 0 && px < canvas.width && py < canvas.height)) return null;
  const [r, g, b] = readShown(() => {
    probe ??= new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: false })!;
    // With its size it loses the mark that a foreign picture has left.
    probe.canvas.width = 1;
    probe.drawImage(canvas, px, py, 1, 1, 0, 0, 1, 1);
    return probe.getImageData(0, 0, 1, 1).data;
  });
  return util.toHex(r!, g!, b!);
}
