import { type Box, wholePixels } from "../core/box";

/** Smooth edges need clear pixels beside them. */
const RIM = 2;
/** The largest reduction. Edges lie on its multiples: reduced, a part has the same pixels as the whole picture would. */
export const MOST_REDUCED = 16;
/** A part that takes more of the picture is not worth a copy. */
const WORTH = 0.7;

/** The part of a picture of which a copy is drawn; null where the whole picture is as good. */
export function partAround(painted: Box, width: number, height: number): Box | null {
  const { x0, y0, x1, y1 } = wholePixels(painted, width, height, RIM)!;
  const down = (side: number) => Math.floor(side / MOST_REDUCED) * MOST_REDUCED;
  const up = (side: number, end: number) => Math.min(end, Math.ceil(side / MOST_REDUCED) * MOST_REDUCED);
  const box = { x0: down(x0), y0: down(y0), x1: up(x1, width), y1: up(y1, height) };
  const isLarge = (box.x1 - box.x0) * (box.y1 - box.y0) > WORTH * width * height;
  return isLarge ? null : box;
}
