/**
 * Draws a small picture and a short video. The properties panel uses them to show how an animated hand can draw a
 * layer.
 */

type Ctx = CanvasRenderingContext2D;

/**
 * The shapes below use fixed coordinates for a side of 240, so changing this number alone would
 * not scale them.
 */
export const SCENE_SIDE_PX = 240;
const FULL_CIRCLE = 2 * Math.PI;

function newCanvas(): Ctx {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = SCENE_SIDE_PX;
  return canvas.getContext("2d")!;
}

function paintScene(ctx: Ctx): void {
  const shape = (fill: string | null, trace: () => void) => {
    ctx.beginPath();
    trace();
    if (fill) {
      ctx.fillStyle = fill;
      ctx.fill();
    }
    // The outline comes after the fill, which would otherwise cover its inner half.
    ctx.stroke();
  };
  const box = (fill: string, x: number, y: number, w: number, h: number) =>
    shape(fill, () => ctx.rect(x, y, w, h));
  // Continues the path that `trace` has begun, or starts one if it is empty. For the cloud, the
  // second arc ends at (98, 46), and the first of these lines goes down from there to (98, 66).
  const polygon = (...points: [number, number][]) => {
    for (const point of points) ctx.lineTo(...point);
    ctx.closePath();
  };
  ctx.fillStyle = "#fff";
  ctx.fillRect(0, 0, SCENE_SIDE_PX, SCENE_SIDE_PX);
  ctx.strokeStyle = "#222";
  ctx.lineWidth = 5;
  ctx.lineJoin = ctx.lineCap = "round";

  const [sunX, sunY] = [186, 50];
  shape("#ffcf3a", () => ctx.arc(sunX, sunY, 24, 0, FULL_CIRCLE));
  for (let ray = 0; ray < 8; ray++) {
    // Ray 2 points along (0, 1), so it runs from (186, 82) to (186, 92) and leaves a gap of 8 to
    // the sun's circle.
    const [dx, dy] = [Math.cos((ray * FULL_CIRCLE) / 8), Math.sin((ray * FULL_CIRCLE) / 8)];
    shape(null, () => {
      ctx.moveTo(sunX + 32 * dx, sunY + 32 * dy);
      ctx.lineTo(sunX + 42 * dx, sunY + 42 * dy);
    });
  }
  shape("#e8f1ff", () => {
    ctx.arc(50, 52, 16, Math.PI, FULL_CIRCLE);
    ctx.arc(78, 46, 20, Math.PI, FULL_CIRCLE);
    polygon([98, 66], [34, 66]);
  });
  shape("#8fd16a", () => {
    ctx.moveTo(0, 192);
    ctx.quadraticCurveTo(120, 176, 240, 196);
    polygon([240, 240], [0, 240]);
  });
  box("#ffe3a8", 80, 118, 90, 72);
  shape("#e0533d", () => polygon([68, 122], [125, 76], [182, 122]));
  box("#8a5a3a", 113, 148, 24, 42);
  box("#9fd4ff", 90, 132, 18, 16);
  box("#9fd4ff", 144, 132, 18, 16);
  box("#8a5a3a", 30, 140, 12, 50);
  shape("#3e9e4a", () => ctx.arc(36, 128, 22, 0, FULL_CIRCLE));
}

let scenery: HTMLCanvasElement | null = null;

/**
 * Paints the picture at the first call and then returns the same canvas each time. Callers share
 * it and must not draw on it.
 */
export function scene(): HTMLCanvasElement {
  if (!scenery) {
    const ctx = newCanvas();
    paintScene(ctx);
    scenery = ctx.canvas;
  }
  return scenery;
}

const FILM_MS = 2400;
let film: Ctx | null = null;

/**
 * Returns the current frame of a short example video. The properties panel uses it to show how an animated hand
 * uncovers a playing video.
 */
export function filmNow(): HTMLCanvasElement {
  // One canvas serves all calls, so the next call overwrites the returned frame. Draw it before
  // asking for another.
  film ??= newCanvas();
  const ctx = film;
  const phase = (performance.now() % FILM_MS) / FILM_MS;
  const fill = (color: string | CanvasGradient, trace: () => void) => {
    ctx.beginPath();
    trace();
    ctx.fillStyle = color;
    ctx.fill();
  };
  const land = ctx.createLinearGradient(0, 0, 0, SCENE_SIDE_PX);
  land.addColorStop(0, "#2d6fd6");
  // Two colours at the same position make a sharp horizon at y = 0.62 * 240 = 148.8.
  land.addColorStop(0.62, "#8fd0ff");
  land.addColorStop(0.62, "#3e9e4a");
  land.addColorStop(1, "#2c7a36");
  fill(land, () => ctx.rect(0, 0, SCENE_SIDE_PX, SCENE_SIDE_PX));
  fill("#ffd23a", () => ctx.arc(190, 52, 22, 0, FULL_CIRCLE));
  const x = 30 + 180 * phase;
  // The absolute sine gives three bounces per loop. At phase 0 the ball's centre is drawn at y =
  // 144, and its radius of 16 lets it touch the shadow's centre at 160. At phase 0.5 it is at the
  // top of the second bounce, with x = 120 and y = 80.
  const y = 150 - 70 * Math.abs(Math.sin(3 * Math.PI * phase));
  fill("rgba(0,0,0,0.25)", () => ctx.ellipse(x, 160, 18, 5, 0, 0, FULL_CIRCLE));
  fill("#e8473b", () => ctx.arc(x, y - 6, 16, 0, FULL_CIRCLE));
  fill("rgba(0,0,0,0.55)", () => ctx.rect(0, SCENE_SIDE_PX - 18, SCENE_SIDE_PX, 18));
  fill("#fff", () => {
    ctx.moveTo(8, 226);
    ctx.lineTo(18, 231);
    ctx.lineTo(8, 236);
  });
  fill("#e8473b", () => ctx.rect(26, 229, 204 * phase, 4));
  return ctx.canvas;
}
