import { App } from "../../core/app";
import { Engine } from "./api";

/**
 * Milliseconds without playback or input after which the audio context is suspended. A running context needs the
 * processor also in silence, and the browser keeps the released media elements of a running context.
 */
const SUSPEND_AFTER_MS = 30_000;
/**
 * For so many milliseconds after playback, input keeps the context running: the user will probably listen again, and a
 * suspended context would delay the sound.
 */
const KEPT_AWAKE_MS = 300_000;

let isResting = false;
let isWaking = false;
let heardAt = Number.NEGATIVE_INFINITY;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Whether this module has suspended the context. The platform may suspend it for reasons of its own. */
export const rests = (): boolean => isResting && Boolean(Engine.actx);

/** Whether the context is still resuming after a rest. Clips that start now would be silent at first. */
export const wakes = (): boolean => isWaking && Engine.actx?.state !== "running";

function rest(): void {
  const { actx, playing, exporting } = Engine;
  if (playing || exporting) {
    use();
    return;
  }
  isResting = true;
  actx?.suspend().catch(() => {});
}

/** Notes that the context is needed now, which puts off the next rest. */
export function use(): void {
  isWaking = rests() || wakes();
  isResting = false;
  clearTimeout(timer);
  timer = setTimeout(rest, SUSPEND_AFTER_MS);
}

/** Called for every input of the user. */
export function noteInput(): void {
  if (!Engine.actx || performance.now() - heardAt > KEPT_AWAKE_MS) return;
  if (isResting) Engine.resumeAudio(false);
  else use();
}

App.on("play:state", () => {
  heardAt = performance.now();
  if (Engine.actx) use();
});
