import { App } from "../../core/app";
import { Engine } from "../../engine/playback/api";
import { Project } from "../../model/project/api";
import { VideoExportMime } from "../video/api";

const AUDIO_BIT_RATE = 192_000;

const liveTracks = (): MediaStreamTrack[] =>
  Engine.dest?.stream.getAudioTracks().filter(({ readyState }) => readyState !== "ended") ?? [];

/** Returns the sound of the playback as tracks for the recorder, and mutes the speakers. */
function soundTracks(): MediaStreamTrack[] {
  const context = Engine.getAudioCtx();
  Engine.ensureAllAudio();
  Engine.setMonitor(false);
  if (!liveTracks().length) {
    const fresh = context.createMediaStreamDestination();
    for (const { rt } of Project.allLayers()) rt.gain?.connect(fresh);
    Engine.dest = fresh;
  }
  // The recorder gets clones of the tracks, because it stops its tracks at the end, and a stopped track can't be used
  // again.
  return liveTracks().map((track) => track.clone?.() ?? track);
}

/** Returns a stream of the viewer's picture at full size, and of the sound if `hasAudio` is set. */
export async function recordedStream(hasAudio: boolean): Promise<MediaStream> {
  // The viewer may have drawn its picture at a reduced size to save time. During an export, frames are drawn at full
  // size. Draw one now, because media recorders don't accept a change of size later.
  Engine.render();
  const pictures = Engine.canvas.captureStream(App.project.comp.fps || 30).getVideoTracks();
  if (!hasAudio) return new MediaStream(pictures);
  const sounds = soundTracks();
  await Engine.actx?.resume().catch(() => {});
  return new MediaStream([...pictures, ...sounds]);
}

const hasOpus = ({ mimeType }: MediaRecorder): boolean => /opus/i.test(mimeType);

export function recorderFor(
  stream: MediaStream,
  type: string,
  videoBits: number,
  hasAudio: boolean,
): MediaRecorder {
  const bits = { videoBitsPerSecond: videoBits, audioBitsPerSecond: AUDIO_BIT_RATE };
  const make = (mimeType: string) => new MediaRecorder(stream, mimeType ? { ...bits, mimeType } : bits);
  let first: MediaRecorder;
  try {
    first = make(type);
  } catch {
    first = new MediaRecorder(stream);
  }
  if (!hasAudio || !hasOpus(first) || !(first.mimeType || type).includes("mp4")) return first;
  // Some devices can't play Opus in an MP4 file, so try to create a recorder that uses AAC (`mp4a`) instead.
  for (const aac of VideoExportMime.mp4List().filter((one) => one.includes("mp4a"))) {
    try {
      const next = make(aac);
      if (!hasOpus(next)) return next;
    } catch {
      // The recorder rejects this MIME type, so try the next one.
    }
  }
  return first;
}
