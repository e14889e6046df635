import type { CaptureRegion } from "../../../../main/bridge-types";
import { type FrameSource, Recorder } from "../screen-api";
import { drawInto } from "./crop";
import { cropRect } from "./geometry";

/** The region as a picture track of its own, fed frame by frame. */
export interface CroppedTrack {
  track: MediaStreamTrack;
  /** Absent where frames are cut without being drawn. */
  canvas: HTMLCanvasElement | null;
  take(source: FrameSource): void;
}

/** Frames stay where they are, in memory or on the graphics card: reading large canvases back takes longer than a frame. */
function cut(first: FrameSource, region: CaptureRegion): CroppedTrack {
  const track = new MediaStreamTrackGenerator({ kind: "video" });
  const writer = track.writable.getWriter();
  const rectOf = (source: FrameSource) => {
    const { w: wide, h: high } = Recorder.sourceSize(source);
    const { x, y, w: width, h: height } = cropRect(wide, high, region, true);
    return { x, y, width, height };
  };
  const { width, height } = rectOf(first);
  let canvas: HTMLCanvasElement | undefined;
  /** Only drawn can the region of a window that got another size keep its own. */
  const fitted = (source: FrameSource) => {
    canvas ??= Object.assign(document.createElement("canvas"), { width, height });
    drawInto(canvas, source, region);
    return canvas;
  };
  return {
    track,
    canvas: null,
    take(source) {
      const visibleRect = rectOf(source);
      const timestamp = Math.round(performance.now() * 1000);
      const same = visibleRect.width === width && visibleRect.height === height;
      const frame = same
        ? new VideoFrame(source, { timestamp, visibleRect })
        : new VideoFrame(fitted(source), { timestamp });
      // Refused once the recording has ended.
      writer.write(frame).catch(() => frame.close());
    },
  };
}

function draw(source: FrameSource, region: CaptureRegion): CroppedTrack {
  const canvas = Recorder.cropCanvas(source, region, document.createElement("canvas"), true);
  // Every picture is taken as it is drawn. A stream with a pace of its own misses half of them.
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
  typeof globalThis.MediaStreamTrackGenerator === "function" ? cut(source, region) : draw(source, region);
