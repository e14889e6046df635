import type { CaptureMode, CaptureRegion } from "../../../../main/bridge-types";
import { App } from "../../../core/app";
import { stored } from "../../../core/stored";
import { UI } from "../../../ui/api";
import { type FrameSource, type RecordApi, Recorder, type RecordOptions } from "../screen-api";
import { tellInBar } from "./bar";
import { frozen } from "./region";
import { microphoneFault } from "./support";
import { changesSize, noteSurface, showsEditor, usualSurface } from "./surface";
import { endTurn, takeTurn } from "./turn";

const OPTIONS = "svl.recordOpts";
const DEFAULTS: RecordOptions = { sys: true, mic: false, region: true, timeline: true };
const RATE = 30;
const SIZE_POLL = 50;
const SIZE_POLLS = 81;
/** The stream shows by then neither the editor's hidden window nor the page dimmed for the browser's own dialog. */
const SETTLED = 300;

/** Chromium's words for the user's own "Cancel", which it reports like a refusal. */
const CANCELLED = /^permission denied( by user)?\.?$/i;

export function storedOptions(): RecordOptions {
  const found = stored.read(OPTIONS);
  return { ...DEFAULTS, ...(typeof found === "object" ? found : null) };
}

export const storeOptions = (options: RecordOptions) =>
  void stored.write(OPTIONS, { ...storedOptions(), ...options });

const pause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

/** Members of the request that only some browsers know. */
interface DisplayOptions extends DisplayMediaStreamOptions {
  systemAudio?: "include" | "exclude";
}

async function askForScreen(mode: CaptureMode, sound: boolean): Promise<MediaStream> {
  const video = { frameRate: RATE, displaySurface: usualSurface() };
  // In a screenshot the pointer would stand where the chooser's button was.
  const request: DisplayOptions = {
    video: mode === "shot" ? ({ ...video, cursor: "never" } as MediaTrackConstraints) : video,
    audio: sound,
  };
  if (sound) request.systemAudio = "include";
  try {
    return await navigator.mediaDevices.getDisplayMedia(request);
  } catch (error) {
    const { name, message } = error as DOMException;
    if (name === "NotAllowedError" && CANCELLED.test(message)) throw new DOMException(message, "AbortError");
    throw error;
  }
}

async function askForMicrophone(): Promise<MediaStream | null> {
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: true });
  } catch (error) {
    const text = `Không bật được micro: ${microphoneFault(error)}`;
    UI.toast(text, "warn");
    tellInBar(text);
    return null;
  }
}

/** What the browser tells of the source that the user chose in its own dialog. */
function notePick(stream: MediaStream): void {
  noteSurface(stream);
  const [track] = stream.getVideoTracks();
  const { displaySurface, deviceId = "" } = track?.getSettings() ?? {};
  if (!displaySurface || globalThis.svlNative?.onDisplayPick) return;
  const kind = displaySurface === "monitor" ? "screen" : "window";
  Recorder._lastPick = { sourceId: deviceId, display_id: "", kind, name: track.label };
}

/** Plays the stream out of sight, so that its pictures can be drawn. */
async function play(stream: MediaStream): Promise<HTMLVideoElement> {
  const video = document.createElement("video");
  Object.assign(video, { srcObject: stream, muted: true, playsInline: true, autoplay: true });
  video.play().catch(() => {});
  for (let i = 0; i < SIZE_POLLS && !video.videoWidth; i++) await pause(SIZE_POLL);
  return video;
}

/** The region to capture; null for the whole source, undefined when the user gives up. */
async function regionOf(video: FrameSource, mode: CaptureMode): Promise<CaptureRegion | null | undefined> {
  const { kind, region } = await Recorder.pickRegion(video, { mode, pick: Recorder._lastPick });
  if (kind === "cancel") return undefined;
  if (region) Recorder.setRegion(region);
  return region;
}

/** From the request for a screen to the screenshot, or to the start of the recording. */
export const flow = {
  _pendingMode: null,
  _lastPick: null,

  async begin(mode, options = storedOptions()) {
    const reason = Recorder.captureBlockReason();
    if (reason) {
      UI.toast(reason, "error");
      Recorder.showUnavailable(mode, reason);
      return null;
    }
    if (!takeTurn()) {
      UI.toast("Đang quay màn hình…", "warn");
      return null;
    }
    const recording = mode === "record";
    tellInBar("");
    try {
      Recorder._pendingMode = mode;
      const display = await askForScreen(mode, recording && options.sys);
      Recorder._pendingMode = null;
      notePick(display);
      const mic = recording && options.mic ? await askForMicrophone() : null;
      return await Recorder.afterShare(display, mic, mode, options);
    } catch (error) {
      const cancelled = (error as Error | null)?.name === "AbortError";
      if (!cancelled) console.warn("[Quay màn hình]", error);
      UI.toast(Recorder.explainGdmError(error), cancelled ? "warn" : "error");
      return null;
    } finally {
      Recorder._pendingMode = null;
      // A recording ends its turn itself.
      if (!Recorder.busy) endTurn();
    }
  },

  async afterShare(display, mic, mode, options) {
    let video: HTMLVideoElement | null = null;
    const release = async () => {
      for (const stream of [display, mic]) Recorder.stopTracks(stream);
      if (video) video.srcObject = null;
      await Recorder.restoreMain();
    };
    try {
      video = await play(display);
      const own = App.env.kind === "desktop" && changesSize(display) && (await showsEditor(video));
      // Out of sight it would be recorded as an empty window.
      if (!own) await Recorder.hideMain();
      await pause(SETTLED);
      // The picture on which the user drags is the one that is kept.
      const still = mode === "shot" ? frozen(video) : null;
      const region = options.region ? await regionOf(still ?? video, mode) : null;
      if (region === undefined) {
        await release();
        return null;
      }
      await Recorder._afterOverlayGone();
      // The browser's own button may have ended it all while the region was being chosen.
      if (display.getVideoTracks().every(({ readyState }) => readyState === "ended"))
        throw new DOMException("", "AbortError");
      if (mode === "record") return Recorder.startRecording(display, mic, video, region, options);
      const item = await Recorder.grabFrame(still!, region, options);
      await release();
      return item;
    } catch (error) {
      await release();
      throw error;
    }
  },

  async grabFrame(source, region, { timeline }) {
    const blob = await Recorder.canvasToPng(Recorder.cropCanvas(source, region));
    const name = Recorder.fileName("ChupManHinh", "png");
    const item = await Recorder.importClip(blob, name, { timeline, type: "image/png" });
    UI.toast(`Đã chụp và thêm vào thư viện${timeline ? " + timeline" : ""}: ${item.name}`);
    return item;
  },

  async hideMain() {
    await globalThis.svlNative?.hideMainForCapture?.().catch(() => null);
  },

  async restoreMain() {
    await globalThis.svlNative?.restoreMainAfterCapture?.().catch(() => null);
  },

  /** A host closes its window before it answers. What the stream shows then may still be a moment older. */
  _afterOverlayGone: () => pause(200),

  stopTracks(stream) {
    for (const track of stream?.getTracks() ?? []) {
      try {
        track.stop();
      } catch {
        // The others are stopped all the same.
      }
    }
  },

  fileName(prefix = "QuayManHinh", ext = "mp4", date = new Date()) {
    const two = (value: number) => String(value).padStart(2, "0");
    const day = `${date.getFullYear()}${two(date.getMonth() + 1)}${two(date.getDate())}`;
    const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join("");
    return `${prefix}-${day}-${time}.${ext}`;
  },
} satisfies Partial<RecordApi>;
