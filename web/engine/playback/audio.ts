import { App } from "../../core/app";
import { Project } from "../../model/project/api";
import { firstInput } from "../../ui/first-input";
import { Media } from "../media/api";
import { Engine, type EngineApi } from "./api";
import { isHeard } from "./layer-gain";
import { noteInput, rests, use } from "./rest";

/** Elements whose refusal was already reported; wiring is tried again on every frame. */
const refused = new WeakSet<HTMLMediaElement>();

/** Some devices let sound through only after a sound was started by a gesture. */
function unlock(context: AudioContext): void {
  try {
    const source = context.createBufferSource();
    source.buffer = context.createBuffer(1, 1, 22_050);
    source.connect(context.destination);
    source.start(0);
    Engine._unlocked = true;
  } catch {
    // The next gesture tries again.
  }
}

export const audio = {
  getAudioCtx() {
    if (Engine.actx) return Engine.actx;
    const context = new AudioContext();
    Engine.actx = context;
    use();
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
    // While a context is being suspended, its state still reads "running".
    const isStill = rests() || actx.state !== "running";
    use();
    if (isStill && actx.state !== "closed") actx.resume().catch(() => {});
    if (gesture && !Engine._unlocked) unlock(actx);
  },

  ensureAudio(layer) {
    const element = App.layerMedia(layer);
    if (!element || layer.rt.gain) return;
    try {
      const context = Engine.getAudioCtx();
      // An element can be taken into the graph only once, also when a later step fails.
      layer.rt.src ??= context.createMediaElementSource(element);
      const gain = context.createGain();
      layer.rt.src.connect(gain);
      if (Engine.master) gain.connect(Engine.master);
      if (Engine.dest) gain.connect(Engine.dest);
      layer.rt.gain = gain;
      element.volume = 1;
      element.muted = false;
    } catch (error) {
      if (!refused.has(element)) console.warn("Không gắn được audio cho", layer.name, error);
      refused.add(element);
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

/** The browser frees the nodes of released elements only when their context is closed. The next playback makes a new one. */
App.on("media:released", () => {
  Engine.actx?.close().catch(() => {});
  delete Engine.actx;
  delete Engine.master;
  delete Engine.dest;
  Engine._unlocked = false;
});

function onGesture(): void {
  if (rests()) return;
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

/** Keeps the sound alive through what the platform does to it. */
export function watchPage(): void {
  firstInput.add({ id: "sound", events: ["touchend", "pointerup", "click", "keydown"], see: onGesture });
  const events = ["pointermove", "pointerdown", "wheel", "keydown"] as const;
  firstInput.add({ id: "sound-rest", events, see: noteInput });
  document.addEventListener("visibilitychange", () => {
    if (!document.hidden) Engine.resumeAudio(false);
  });
  addEventListener("pageshow", () => Engine.resumeAudio(false));
  // Declared as playback, the sound is not silenced by the device's ringer switch.
  const { audioSession } = navigator as Navigator & { audioSession?: { type: string } };
  if (audioSession) audioSession.type = "playback";
}
