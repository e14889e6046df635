import { util } from "../core/util";
import { Inplace } from "../model/inplace/api";
import { Engine } from "./playback/api";
import { readDisplayedFrame } from "./playback/marked";

/**
 * Canvas of 1 × 1 pixel. The wanted pixel of the viewer is copied to this canvas and read here, because browsers slow
 * down a canvas whose own pixels are read often.
 */
let probe: OffscreenCanvasRenderingContext2D | null = null;

/**
 * Returns the colour (hex) that the last drawn frame has at a point of the edited composition; null outside the
 * frame.
 */
export function colourAt(x: number, y: number): string | null {
  const { canvas, _scale } = Engine;
  const shown = Inplace.toHost(x, y);
  const [px, py] = [Math.floor(shown.x * (_scale || 1)), Math.floor(shown.y * (_scale || 1))];
  if (!(px >= 0 && py >= 0 && px < canvas.width && py < canvas.height)) return null;
  const [r, g, b] = readDisplayedFrame(() => {
    probe ??= new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: false })!;
    // Cross-origin pictures taint a canvas, which then can't be read. Setting the size removes the taint.
    probe.canvas.width = 1;
    probe.drawImage(canvas, px, py, 1, 1, 0, 0, 1, 1);
    return probe.getImageData(0, 0, 1, 1).data;
  });
  return util.toHex(r!, g!, b!);
}
