/*
 * Draws a picture on a square checkered canvas and turns clicks on it into the position of the
 * pen's tip. A tip is stored as two shares of the picture's width and height, from 0 to 1, so it
 * holds at any display size. Clicking and painting take the picture's rectangle from the same
 * calculation, which puts the mark where the user clicked.
 */
import { util } from "../../../../core/util";

const SIDE_PX = 320;
const MARGIN_PX = 10;
const CHECKER_PX = 16;
const MARK = "#e53935";

type Tip = [number, number];

/** Shows a user's own picture of a hand with a pen. The user clicks on the picture to mark the pen's tip. */
export class TipView {
  readonly el = util.h("canvas", { class: "wb-tip", width: SIDE_PX, height: SIDE_PX });
  picture: HTMLCanvasElement | null = null;
  tip: Tip | null = null;

  constructor(picked: (tip: Tip) => void) {
    this.el.addEventListener("click", ({ clientX, clientY }) => {
      if (!this.picture) return;
      const shown = this.el.getBoundingClientRect();
      const { x, y, w, h } = this.#place(this.picture);
      // A 600 × 300 picture covers 300 × 150 canvas pixels from x = 10, y = 85, so a click at
      // (160, 40) gives the shares 0.5 and -0.3. The second becomes 0: a click beside the picture
      // counts as its nearest edge.
      const share = (v: number, from: number, length: number) => util.clamp((v - from) / length, 0, 1);
      this.tip = [
        share(((clientX - shown.left) * SIDE_PX) / shown.width, x, w),
        share(((clientY - shown.top) * SIDE_PX) / shown.height, y, h),
      ];
      picked(this.tip);
      this.paint();
    });
    this.paint();
  }

  show(picture: HTMLCanvasElement | null, tip: Tip | null): void {
    this.picture = picture;
    this.tip = tip;
    this.paint();
  }

  /** Returns the rectangle in which the picture is drawn, as large as possible in the middle of the square canvas. */
  #place({ width, height }: HTMLCanvasElement) {
    const room = SIDE_PX - 2 * MARGIN_PX;
    const scale = Math.min(room / width, room / height);
    const [w, h] = [width * scale, height * scale];
    return { x: (SIDE_PX - w) / 2, y: (SIDE_PX - h) / 2, w, h };
  }

  paint(): void {
    const ctx = this.el.getContext("2d")!;
    for (let x = 0; x < SIDE_PX; x += CHECKER_PX) {
      for (let y = 0; y < SIDE_PX; y += CHECKER_PX) {
        // The opaque squares also erase the previous picture and mark.
        ctx.fillStyle = ((x + y) / CHECKER_PX) % 2 ? "#e9e9e9" : "#ffffff";
        ctx.fillRect(x, y, CHECKER_PX, CHECKER_PX);
      }
    }
    if (!this.picture) return;
    const { x, y, w, h } = this.#place(this.picture);
    ctx.drawImage(this.picture, x, y, w, h);
    if (!this.tip) return;
    const [tx, ty] = [x + this.tip[0] * w, y + this.tip[1] * h];
    ctx.strokeStyle = MARK;
    ctx.lineWidth = 2;
    ctx.beginPath();
    ctx.arc(tx, ty, 7, 0, 2 * Math.PI);
    ctx.moveTo(tx - 12, ty);
    ctx.lineTo(tx + 12, ty);
    ctx.moveTo(tx, ty - 12);
    ctx.lineTo(tx, ty + 12);
    ctx.stroke();
  }
}
