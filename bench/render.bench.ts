/*
 * Measures drawing whole frames of pictures, mattes and outlined captions, partly at the reduced
 * quality of the light preview. Pictures are encoded and decoded while the module loads, so that
 * this work stays out of the frames. The preparations open scenes built from these layers, and the
 * shared frame helpers draw them.
 */
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import { App } from "../web/core/app";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";
import { drawNextFrame, drawNextReducedFrame, HEIGHT, open, openOnce, WIDTH } from "./frame";

async function picture(hue: number): Promise<HTMLImageElement> {
  const source = document.createElement("canvas");
  source.width = 960;
  source.height = 540;
  const pen = source.getContext("2d")!;
  const fill = pen.createLinearGradient(0, 0, 960, 540);
  fill.addColorStop(0, `hsl(${hue} 80% 50%)`);
  // Fades to transparent, so the pictures have to be blended with what lies below them.
  fill.addColorStop(1, "transparent");
  pen.fillStyle = fill;
  pen.fillRect(0, 0, 960, 540);
  const img = new Image();
  img.src = source.toDataURL();
  // Waits until the image is decoded, so the first frame that uses it doesn't pay for that.
  await img.decode();
  return img;
}

const images = await Promise.all(
  Array.from({ length: 30 }, async (_, i) => {
    // The remainders scatter the centres but keep them inside the frame.
    const layer = newLayer(`L${i}`, "image", `Ảnh ${i}`, [(i * 331) % WIDTH, (i * 197) % HEIGHT]);
    layer.rotation = i * 7;
    // The hues go from 0 to 348, so no two pictures share one.
    layer.rt.img = await picture(i * 12);
    return layer;
  }),
);

const text = newLayer("M", "text", "Chữ", [WIDTH / 2, HEIGHT / 2]);
App.layerType(text)!.create!(text, { text: "KIVREL", size: 400 });
// Hidden as a layer of its own; it serves as the source of the mattes, which refer to it by its
// id.
text.visible = false;

function pictures(): void {
  open([
    text,
    ...images.map((layer, i) => ({ ...layer, matte: i < 5 ? { src: "M", mode: "alpha" } : null })),
  ]);
}

function luma(): void {
  const solid = newLayer("S", "solid", "Nền", [WIDTH / 2, HEIGHT / 2]);
  App.layerType(solid)!.create!(solid, {});
  open([text, { ...solid, matte: { src: "M", mode: "luma" } }]);
}

function titles(opacity: number): void {
  open(
    Array.from({ length: 10 }, (_, i) => {
      // Centres the captions in ten equal bands, at 5%, 15% and so on up to 95% of the height.
      const layer = newLayer(`T${i}`, "text", `Chữ ${i}`, [WIDTH / 2, (i + 0.5) * (HEIGHT / 10)]);
      App.layerType(layer)!.create!(layer, { text: "Phụ đề có viền quanh chữ", size: 60 });
      layer.data.strokeWidth = 6;
      return Object.assign(layer, { opacity });
    }),
  );
}

export default [
  {
    name: "A frame of 30 pictures, 5 of them through mattes",
    goal: 1000 / 60,
    prepare: openOnce(pictures),
    run: drawNextFrame,
  },
  {
    name: "… in the light preview: 30 pictures, 5 of them through mattes",
    goal: 1000 / 30,
    prepare: openOnce(pictures),
    run: drawNextReducedFrame,
  },
  { name: "10 captions with outlines", goal: 1000 / 60, prepare: () => titles(100), run: drawNextFrame },
  { name: "… while they fade", goal: 1000 / 60, prepare: () => titles(50), run: drawNextFrame },
  { name: "A luma matte of the whole frame", goal: 20, prepare: luma, run: drawNextFrame },
] satisfies Bench[];
