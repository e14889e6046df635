import { App } from "../../core/app";
import { Engine } from "./api";

/**
 * Milliseconds without playback or input after which the audio context is suspended. A running context needs the
 * processor also in silence, and the browser keeps the released media elements of a running context.
 */
const SUSPEND_AFTER_MS = 30_000;
/**
 * For this many milliseconds after playback, each click or key press keeps the audio context running. The user will
 * probably play again soon, and a suspended audio context would delay the sound.
 */
const KEPT_AWAKE_MS = 300_000;

let isResting = false;
let isWaking = false;
let playbackChangedAt = Number.NEGATIVE_INFINITY;
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Whether the audio context was suspended here because nobody needed it. The platform may also suspend it for other
 * reasons.
 */
export const isSuspended = (): boolean => isResting && Boolean(Engine.actx);

/**
 * Whether the audio context is still resuming after it was suspended. Clips that start now would be silent at first.
 */
export const isResuming = (): boolean => isWaking && Engine.actx?.state !== "running";

function suspendAudio(): void {
  const { actx, playing, exporting } = Engine;
  if (playing || exporting) {
    noteAudioUse();
    return;
  }
  isResting = true;
  actx?.suspend().catch(() => {});
}

/** Notes that the audio context is needed now, which delays its next suspension. */
export function noteAudioUse(): void {
  isWaking = isSuspended() || isResuming();
  isResting = false;
  clearTimeout(timer);
  timer = setTimeout(suspendAudio, SUSPEND_AFTER_MS);
}

/**
 * Keeps the audio context running, or resumes it, if the user does something soon after playback. Called for each
 * input.
 */
export function noteInput(): void {
  if (!Engine.actx || performance.now() - playbackChangedAt > KEPT_AWAKE_MS) return;
  if (isResting) Engine.resumeAudio(false);
  else noteAudioUse();
}

App.on("play:state", () => {
  playbackChangedAt = performance.now();
  if (Engine.actx) noteAudioUse();
});
