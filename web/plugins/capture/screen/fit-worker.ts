import { fittedFrame } from "./fitted-frame";
import type { Size } from "./geometry";

export interface FitOrder {
  frame: VideoFrame;
  size: Size;
}

// A failure is answered with null. Without an answer, the page would wait forever.
addEventListener("message", async ({ data: { frame, size } }: MessageEvent<FitOrder>) => {
  const fitted = await fittedFrame(frame, size).catch(() => null);
  frame.close();
  postMessage(fitted, { transfer: fitted ? [fitted] : [] });
});
