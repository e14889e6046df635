import type { InputVideoTrack } from "mediabunny";
import type { Turn } from "./api";

type Ctx = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

export const turnOf = async (track: InputVideoTrack): Promise<Turn> => ({
  rotation: await track.getRotation(),
  flip: await track.getFlip(),
});

/** Returns the size of the upright picture. */
export const uprightSize = ({ rotation }: Turn, w: number, h: number): [width: number, height: number] =>
  rotation % 180 ? [h, w] : [w, h];

/** Sets the transform so that a picture drawn around the origin stands upright in the middle of the canvas. */
export function turnUpright(ctx: Ctx, { rotation, flip }: Turn): void {
  const angle = (rotation * Math.PI) / 180;
  // Sine and cosine of right angles are slightly off, which would blur the picture. So they are rounded.
  const [cos, sin] = [Math.round(Math.cos(angle)), Math.round(Math.sin(angle))];
  const side = flip ? -1 : 1;
  ctx.setTransform(side * cos, sin, -side * sin, cos, ctx.canvas.width / 2, ctx.canvas.height / 2);
}
