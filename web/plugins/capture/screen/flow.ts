import type { CaptureMode, CaptureRegion } from "../../../../main/bridge-types";
import { App } from "../../../core/app";
import { stored } from "../../../core/stored";
import { UI } from "../../../ui/api";
import { type FrameSource, type RecordApi, Recorder, type RecordOptions } from "../screen-api";
import { addedLaterNote, destinationUnlessExporting } from "./asked";
import { tellInBar } from "./bar";
import { frameCopy } from "./region";
import { microphoneFault } from "./support";
import { changesSize, lastSurface, noteSurface, showsEditor } from "./surface";
import { beginCapture, endCapture } from "./turn";

const OPTIONS_KEY = "svl.recordOpts";
const DEFAULTS: RecordOptions = { sys: true, mic: false, region: true, timeline: true };
const FRAME_RATE = 30;
const SIZE_POLL_MS = 50;
const MAX_SIZE_POLLS = 81;
/**
 * Milliseconds until the captured stream no longer shows the editor's window and the dimmed background of the
 * browser's dialog.
 */
const STREAM_SETTLES_MS = 300;

/**
 * Chromium's error message when the user cancels the browser's dialog for choosing a screen. Only the message differs
 * from the error for a missing permission.
 */
const CANCELLED = /^permission denied( by user)?\.?$/i;

export function storedOptions(): RecordOptions {
  const found = stored.read(OPTIONS_KEY);
  return { ...DEFAULTS, ...(typeof found === "object" ? found : null) };
}

export const storeOptions = (options: RecordOptions) =>
  void stored.write(OPTIONS_KEY, { ...storedOptions(), ...options });

const pause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

/** Decides whether the browser shows the captured tab or window to the user. Only some browsers have it. */
interface CaptureController {
  setFocusBehavior(behavior: "focus-captured-surface" | "no-focus-change"): void;
}

/** Options for capturing a screen, including those that only some browsers support. */
interface DisplayOptions extends DisplayMediaStreamOptions {
  systemAudio?: "include" | "exclude";
  controller?: CaptureController;
}

/** Keeps the editor in front, where the user must still answer a question. A captured tab would hide it. */
function stayingInFront(): CaptureController | undefined {
  const { CaptureController: Controller } = globalThis as { CaptureController?: new () => CaptureController };
  const controller = Controller && new Controller();
  controller?.setFocusBehavior("no-focus-change");
  return controller;
}

/** Whether the browser is going to ask the user for the microphone. */
async function mustAskForMicrophone(): Promise<boolean> {
  try {
    return (await navigator.permissions.query({ name: "microphone" })).state === "prompt";
  } catch {
    return true;
  }
}

async function askForScreen(mode: CaptureMode, options: RecordOptions): Promise<MediaStream> {
  const sound = mode === "record" && options.sys;
  const video = { frameRate: FRAME_RATE, displaySurface: lastSurface() };
  // Hide the pointer in screenshots. It still points to the button of the browser's dialog that the user has just
  // clicked.
  const request: DisplayOptions = {
    video: mode === "shot" ? ({ ...video, cursor: "never" } as MediaTrackConstraints) : video,
    audio: sound,
  };
  if (sound) request.systemAudio = "include";
  const asksAfterwards =
    options.region || (mode === "record" && options.mic && (await mustAskForMicrophone()));
  if (asksAfterwards) request.controller = stayingInFront();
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

/** Remembers the source that the user chose in the browser's own dialog. */
function notePick(stream: MediaStream): void {
  noteSurface(stream);
  const [track] = stream.getVideoTracks();
  const { displaySurface, deviceId = "" } = track?.getSettings() ?? {};
  if (!displaySurface || globalThis.svlNative?.onDisplayPick) return;
  const kind = displaySurface === "monitor" ? "screen" : "window";
  Recorder._lastPick = { sourceId: deviceId, display_id: "", kind, name: track.label };
}

/** Plays the captured stream in an invisible element, so that its frames can be drawn. */
async function play(stream: MediaStream): Promise<HTMLVideoElement> {
  const video = document.createElement("video");
  Object.assign(video, { srcObject: stream, muted: true, playsInline: true, autoplay: true });
  video.play().catch(() => {});
  for (let i = 0; i < MAX_SIZE_POLLS && !video.videoWidth; i++) await pause(SIZE_POLL_MS);
  return video;
}

/**
 * Lets the user choose the region to capture. Resolves with null for the whole source, and with undefined if the user
 * cancels.
 */
async function regionOf(video: FrameSource, mode: CaptureMode): Promise<CaptureRegion | null | undefined> {
  const { kind, region } = await Recorder.pickRegion(video, { mode, pick: Recorder._lastPick });
  if (kind === "cancel") return undefined;
  if (region) Recorder.setRegion(region);
  return region;
}

/**
 * The steps of a screen capture: from asking for a screen to the finished screenshot, or to the start of the
 * recording.
 */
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
    if (!beginCapture()) {
      UI.toast("Đang quay màn hình…", "warn");
      return null;
    }
    const recording = mode === "record";
    tellInBar("");
    try {
      Recorder._pendingMode = mode;
      const display = await askForScreen(mode, options);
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
      // `endCapture` allows the next capture. While a recording is running, the recording calls `endCapture` when it
      // ends.
      if (!Recorder.busy) endCapture();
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
      const capturesEditor = App.env.kind === "desktop" && changesSize(display) && (await showsEditor(video));
      // If the editor's own window is captured, it must stay visible: a hidden window would be recorded as an empty
      // picture.
      if (!capturesEditor) await Recorder.hideMain();
      await pause(STREAM_SETTLES_MS);
      // For a screenshot, the user chooses the region on a frozen frame. The same frame is then saved.
      const still = mode === "shot" ? frameCopy(video) : null;
      const region = options.region ? await regionOf(still ?? video, mode) : null;
      if (region === undefined) {
        await release();
        return null;
      }
      await Recorder._afterOverlayGone();
      // While choosing the region, the user may have stopped sharing by the browser's own button.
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
    const destination = destinationUnlessExporting();
    const blob = await Recorder.canvasToPng(Recorder.cropCanvas(source, region));
    const name = Recorder.fileName("ChupManHinh", "png");
    const item = await Recorder.importClip(blob, name, { timeline, destination, type: "image/png" });
    UI.toast(`Đã chụp và thêm vào thư viện${timeline ? ` + timeline${addedLaterNote()}` : ""}: ${item.name}`);
    return item;
  },

  async hideMain() {
    await globalThis.svlNative?.hideMainForCapture?.().catch(() => null);
  },

  async restoreMain() {
    await globalThis.svlNative?.restoreMainAfterCapture?.().catch(() => null);
  },

  /**
   * Waits until the captured stream no longer shows the window in which the user chose the region. The window is
   * already closed, but the stream is slightly delayed.
   */
  _afterOverlayGone: () => pause(200),

  stopTracks(stream) {
    for (const track of stream?.getTracks() ?? []) {
      try {
        track.stop();
      } catch {
        // If one track can't be stopped, continue with the others.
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
