/*
 * Runs `findLines` for each order that arrives and posts the strokes back under the order's `id`,
 * which tells the sender whose they are.
 */
import type { Stroke } from "../../whiteboard-api";
import { findLines, type SmallPicture } from "./find-lines";

export interface TraceOrder extends SmallPicture {
  id: number;
  detail: number;
  transparent: boolean;
}

export interface TraceAnswer {
  id: number;
  strokes: Stroke[];
}

addEventListener("message", ({ data }: MessageEvent<TraceOrder>) => {
  const answer: TraceAnswer = { id: data.id, strokes: findLines(data, data.detail, data.transparent) };
  postMessage(answer);
});
