/*
 * Looks for a server with ffmpeg, sends it the recording and returns the result under an .mp4
 * name. Failures along the way become null or a negative status, so the caller gets the original
 * blob back with converted set to false. The last status is shared through Recorder._ff.
 */
import { App } from "../../../core/app";
import { type RecordApi, Recorder, type TranscoderStatus } from "../screen-api";

const STATUS_VALID_MS = 15_000;
const MP4 = "video/mp4";

/**
 * The status request in progress; simultaneous callers await this one instead of sending their
 * own.
 */
let asking: Promise<TranscoderStatus> | null = null;

async function askOne(base: string): Promise<TranscoderStatus | null> {
  try {
    const reply = await fetch(`${base}/api/ffmpeg/status`);
    const found = reply.ok && ((await reply.json()) as { ffmpeg?: unknown; path?: string } | null);
    return found && found.ffmpeg === true
      ? { ffmpeg: true, path: found.path, base, at: performance.now() }
      : null;
  } catch {
    return null;
  }
}

async function ask(): Promise<TranscoderStatus> {
  for (const base of Recorder.serverBases()) {
    const found = await askOne(base);
    if (found) return found;
  }
  return { ffmpeg: false, at: performance.now() };
}

async function convert(base: string, blob: Blob, type: string): Promise<Blob | null> {
  try {
    const headers = { "Content-Type": type || "video/webm" };
    const reply = await fetch(`${base}/api/ffmpeg/transcode`, { method: "POST", headers, body: blob });
    if (!reply.ok) return null;
    const made = await reply.blob();
    return made.type.includes("mp4") ? made : new Blob([made], { type: MP4 });
  } catch {
    return null;
  }
}

/** Converts WebM recordings to MP4 if the web server that serves the page offers this. */
export const transcoding = {
  _ff: null,

  // The empty base makes the request paths relative to the page's own origin; an empty list means
  // no server is asked.
  serverBases: () => (App.env.kind === "web" && /^https?:$/.test(location.protocol) ? [""] : []),

  async ffmpegStatus() {
    // Negative answers are kept for 15 seconds too, so a server that gains ffmpeg is noticed only
    // after that.
    if (Recorder._ff && performance.now() - Recorder._ff.at < STATUS_VALID_MS) return Recorder._ff;
    asking ??= ask().finally(() => {
      asking = null;
    });
    const status = await asking;
    Recorder._ff = status;
    return status;
  },

  async transcodeIfNeeded(blob, mime, name) {
    if (Recorder.extOf(mime) === "mp4") return { blob, mime: mime || MP4, name, converted: false };
    const found = await Recorder.ffmpegStatus();
    const made = found.ffmpeg && (await convert(found.base, blob, mime));
    if (!made) return { blob, mime, name, converted: false };
    // "a.webm" becomes "a.mp4"; "clip" has no ending to replace, so .mp4 is appended below.
    const renamed = (name || "clip.webm").replace(/\.webm$/i, ".mp4");
    return {
      blob: made,
      mime: MP4,
      name: /\.mp4$/i.test(renamed) ? renamed : `${renamed}.mp4`,
      converted: true,
    };
  },
} satisfies Partial<RecordApi>;
