import { App } from "../../core/app";
import { Project } from "../../model/project/api";
import { firstInput } from "../../ui/first-input";
import { Media } from "../media/api";
import { Engine, type EngineApi } from "./api";
import { findDevice, hasLostDevice, watchDevice } from "./device";
import { isHeard } from "./layer-gain";
import { isSuspended, noteAudioUse, noteInput } from "./rest";
import { stereoSource } from "./stereo-source";

/**
 * Samples per second of everything that is heard. By default, browsers would keep the rate of the first device, and all
 * sound would stay dull after a headset was used for a call.
 */
const SAMPLE_RATE = 48_000;

/**
 * Media elements for which a failed connection to the audio graph was already logged. The connection is tried again
 * with every frame.
 */
const reported = new WeakSet<HTMLMediaElement>();

/** Plays a silent sound. Some devices allow sound only after a user gesture has started one. */
function unlock(context: AudioContext): void {
  try {
    const source = context.createBufferSource();
    source.buffer = context.createBuffer(1, 1, 22_050);
    source.connect(context.destination);
    source.start(0);
    Engine._unlocked = true;
  } catch {
    // The next click or key press tries again to start the sound.
  }
}

export const audio = {
  getAudioCtx() {
    if (Engine.actx) return Engine.actx;
    const context = new AudioContext({ sampleRate: SAMPLE_RATE });
    Engine.actx = context;
    watchDevice(context);
    noteAudioUse();
    Engine.master = context.createGain();
    Engine.master.connect(context.destination);
    Engine.dest = context.createMediaStreamDestination();
    context.addEventListener("statechange", () => {
      if (Engine.playing && context.state !== "running") Engine.resumeAudio(false);
    });
    return context;
  },

  resumeAudio(gesture) {
    const { actx } = Engine;
    if (!actx) return;
    // While a context is being suspended, its `state` still reads "running". So `isSuspended` is asked as well.
    const isStill = isSuspended() || actx.state !== "running";
    noteAudioUse();
    // If a context is resumed while there is no device, browsers answer neither this request nor any later one.
    if (hasLostDevice(actx)) {
      if (gesture) void findDevice(actx);
    } else if (isStill && actx.state !== "closed") actx.resume().catch(() => {});
    if (gesture && !Engine._unlocked) unlock(actx);
  },

  ensureAudio(layer) {
    const element = App.layerMedia(layer);
    if (!element || layer.rt.gain) return;
    try {
      const context = Engine.getAudioCtx();
      // An element can be connected only once. So its source node is kept, even if a later step fails.
      layer.rt.src ??= stereoSource(element, context, layer);
      const gain = context.createGain();
      layer.rt.src.connect(gain);
      if (Engine.master) gain.connect(Engine.master);
      if (Engine.dest) gain.connect(Engine.dest);
      layer.rt.gain = gain;
      element.volume = 1;
      element.muted = false;
    } catch (error) {
      if (!reported.has(element)) console.warn("Không gắn được audio cho", layer.name, error);
      reported.add(element);
    }
  },

  ensureAllAudio() {
    for (const layer of Project.allLayers()) Engine.ensureAudio(layer);
  },

  setMonitor(on) {
    if (Engine.master) Engine.master.gain.value = on ? 1 : 0;
  },

  hasAudioLayers() {
    let found = false;
    Engine.walkMedia((layer, { muted }) => {
      found ||= !muted && isHeard(layer) && Boolean(App.layerMedia(layer));
    });
    return found;
  },
} satisfies Partial<EngineApi>;

/**
 * Browsers free the audio nodes of released elements only when the context is closed. The next playback creates a new
 * context.
 */
App.on("media:released", () => {
  Engine.actx?.close().catch(() => {});
  delete Engine.actx;
  delete Engine.master;
  delete Engine.dest;
  Engine._unlocked = false;
});

function onGesture(): void {
  if (isSuspended()) return;
  if (!Engine.actx) {
    if (!Media._isIOS() || !Engine.hasAudioLayers()) return;
    try {
      Engine.getAudioCtx();
    } catch {
      return;
    }
  }
  if (Engine.actx?.state !== "running" || !Engine._unlocked) Engine.resumeAudio(true);
}

/** Registers the listeners that start or resume the sound, after user input and when the page is shown again. */
export function watchPage(): void {
  firstInput.add({ id: "sound", events: ["touchend", "pointerup", "click", "keydown"], see: onGesture });
  const events = ["pointermove", "pointerdown", "wheel", "keydown"] as const;
  firstInput.add({ id: "sound-rest", events, see: noteInput });
  document.addEventListener("visibilitychange", () => {
    if (!document.hidden) Engine.resumeAudio(false);
  });
  addEventListener("pageshow", () => Engine.resumeAudio(false));
  // The device's ringer switch doesn't silence sound of the type "playback".
  const { audioSession } = navigator as Navigator & { audioSession?: { type: string } };
  if (audioSession) audioSession.type = "playback";
}
