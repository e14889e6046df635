import type { CaptureRegion } from "../../../../main/bridge-types";
import { type FrameSource, Recorder } from "../screen-api";
import { drawInto } from "./crop";
import { canFit } from "./fitted-frame";
import { FrameFitter } from "./frame-fitter";
import { cropRect } from "./geometry";

/** A video track that shows only the captured region. It receives its frames one by one. */
export interface CroppedTrack {
  track: MediaStreamTrack;
  /** The canvas on which the region is drawn; null if frames are cropped without drawing them. */
  canvas: HTMLCanvasElement | null;
  take(source: FrameSource): void;
}

/**
 * Creates a track with frames that are cropped without drawing them on a canvas. The frames stay in memory or on the
 * graphics card, since reading a large canvas takes longer than a frame lasts.
 */
function cropWithoutDrawing(first: FrameSource, region: CaptureRegion): CroppedTrack {
  const track = new MediaStreamTrackGenerator({ kind: "video" });
  const writer = track.writable.getWriter();
  const rectOf = (source: FrameSource) => {
    const { w: wide, h: high } = Recorder.sourceSize(source);
    const { x, y, w: width, h: height } = cropRect(wide, high, region, true);
    return { x, y, width, height };
  };
  const { width, height } = rectOf(first);
  let written = 0;
  const write = (frame: VideoFrame) => {
    // Scaling takes a moment. Meanwhile, a newer frame of the right size may have been written.
    if (frame.timestamp < written) {
      frame.close();
      return;
    }
    written = frame.timestamp;
    // Writing fails once the recording has ended.
    writer.write(frame).catch(() => frame.close());
  };
  const fitter = new FrameFitter({ width, height }, write);
  let canvas: HTMLCanvasElement | undefined;
  /** Scales a frame to the track's size. Needed when the captured window has changed its size. */
  const resize = (frame: VideoFrame) => {
    if (canFit(frame)) {
      fitter.fit(frame);
      return;
    }
    canvas ??= Object.assign(document.createElement("canvas"), { width, height });
    drawInto(canvas, frame, null);
    write(new VideoFrame(canvas, { timestamp: frame.timestamp }));
    frame.close();
  };
  return {
    track,
    canvas: null,
    take(source) {
      const visibleRect = rectOf(source);
      const frame = new VideoFrame(source, { timestamp: Math.round(performance.now() * 1000), visibleRect });
      if (visibleRect.width === width && visibleRect.height === height) write(frame);
      else resize(frame);
    },
  };
}

function cropByDrawing(source: FrameSource, region: CaptureRegion): CroppedTrack {
  const canvas = Recorder.cropCanvas(source, region, document.createElement("canvas"), true);
  // With rate 0, the canvas sends a frame only on request. An automatic rate would miss half of the frames.
  const [track] = canvas.captureStream(0).getVideoTracks() as CanvasCaptureMediaStreamTrack[];
  return {
    track,
    canvas,
    take(one) {
      drawInto(canvas, one, region);
      track.requestFrame();
    },
  };
}

export const cropTrack = (source: FrameSource, region: CaptureRegion): CroppedTrack =>
  typeof globalThis.MediaStreamTrackGenerator === "function"
    ? cropWithoutDrawing(source, region)
    : cropByDrawing(source, region);
