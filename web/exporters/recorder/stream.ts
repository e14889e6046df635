import { App } from "../../core/app";
import { Engine } from "../../engine/playback/api";
import { Project } from "../../model/project/api";
import { VideoExportMime } from "../video/api";

const SOUND_BITS = 192_000;

const liveTracks = (): MediaStreamTrack[] =>
  Engine.dest?.stream.getAudioTracks().filter(({ readyState }) => readyState !== "ended") ?? [];

/** The sound of playback, which the speakers don't play meanwhile. */
function soundTracks(): MediaStreamTrack[] {
  const context = Engine.getAudioCtx();
  Engine.ensureAllAudio();
  Engine.setMonitor(false);
  if (!liveTracks().length) {
    const fresh = context.createMediaStreamDestination();
    for (const { rt } of Project.allLayers()) rt.gain?.connect(fresh);
    Engine.dest = fresh;
  }
  // The tracks of a recording are stopped at its end; stopped themselves, these would stay silent for ever.
  return liveTracks().map((track) => track.clone?.() ?? track);
}

/** What the viewer shows at full size and, if asked for, what is heard. */
export async function recordedStream(hasAudio: boolean): Promise<MediaStream> {
  // A smaller preview changes its size now: recorders don't take that later.
  Engine.render();
  const pictures = Engine.canvas.captureStream(App.project.comp.fps || 30).getVideoTracks();
  if (!hasAudio) return new MediaStream(pictures);
  const sounds = soundTracks();
  await Engine.actx?.resume().catch(() => {});
  return new MediaStream([...pictures, ...sounds]);
}

/** The stream is checked for its first picture at this interval in milliseconds, and so many times at most. */
const CHECK_MS = 40;
const MAX_CHECKS = 500;

/**
 * Waits until the stream delivers its first picture. On a busy computer that takes seconds, and a recording that had
 * begun earlier would begin black.
 */
export async function firstPicture(stream: MediaStream, signal?: AbortSignal | null): Promise<void> {
  const video = document.createElement("video");
  Object.assign(video, { muted: true, srcObject: new MediaStream(stream.getVideoTracks()) });
  let shows = false;
  video.requestVideoFrameCallback(() => {
    shows = true;
  });
  video.play().catch(() => {});
  for (let left = MAX_CHECKS; left > 0 && !shows && !signal?.aborted; ) {
    // A canvas sends a picture only after it was drawn again.
    Engine._dirty = true;
    await new Promise((resolve) => setTimeout(resolve, CHECK_MS));
    // A hidden page delivers no pictures, so the wait goes on until the user returns.
    if (!document.hidden) left--;
  }
  video.srcObject = null;
}

const hasOpus = ({ mimeType }: MediaRecorder): boolean => /opus/i.test(mimeType);

export function recorderFor(
  stream: MediaStream,
  type: string,
  videoBits: number,
  hasAudio: boolean,
): MediaRecorder {
  const bits = { videoBitsPerSecond: videoBits, audioBitsPerSecond: SOUND_BITS };
  const make = (mimeType: string) => new MediaRecorder(stream, mimeType ? { ...bits, mimeType } : bits);
  let first: MediaRecorder;
  try {
    first = make(type);
  } catch {
    first = new MediaRecorder(stream);
  }
  if (!hasAudio || !hasOpus(first) || !(first.mimeType || type).includes("mp4")) return first;
  // Some devices don't play Opus in an MP4.
  for (const aac of VideoExportMime.mp4List().filter((one) => one.includes("mp4a"))) {
    try {
      const next = make(aac);
      if (!hasOpus(next)) return next;
    } catch {
      // The next type may do.
    }
  }
  return first;
}
