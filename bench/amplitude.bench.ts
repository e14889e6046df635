/*
 * Times how long it takes to compute the values of 100 layers that are linked to the loudness of
 * one sound. Each run first moves the clock on by a thirtieth of a second, so successive runs ask
 * for different frames.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/plugins/sound/amplitude";
import { App } from "../web/core/app";
import { newLayer } from "../web/model/layer";
import type { Bench } from "./bench";
import { open } from "./frame";

const FRAMES = 3000;
let t = 0;

/** Opens a project in which a hundred layers are driven by the loudness of one sound. */
function prepare(): void {
  const sound = newLayer("A", "amplitude", "Tiếng", [0, 0]);
  // Holds one byte per frame in base64. The values climb from 0 to 255 and start again, so frame
  // 300 has 300 % 256 = 44.
  const values = btoa(Array.from({ length: FRAMES }, (_, i) => String.fromCharCode(i % 256)).join(""));
  Object.assign(sound, { dur: 100, data: { fps: 30, count: FRAMES, values } });
  const layers = Array.from({ length: 100 }, (_, i) => newLayer(`L${i}`, "null", `Lớp ${i}`, [0, 0]));
  for (const layer of layers) layer.links = [{ prop: "scale", amp: "A", min: 100, max: 130, thr: 0 }];
  open([...layers, sound]);
}

export default [
  {
    name: "The values of 100 links for the next frame",
    goal: 1,
    prepare,
    run() {
      t += 1 / 30;
      for (const layer of App.project.layers) {
        for (const link of layer.links ?? []) App.Amplitude!.linkValue(link, t, layer);
      }
    },
  },
] satisfies Bench[];
