import { App } from "../../core/app";
import { Engine } from "./api";

/**
 * A sound context that runs costs as much in silence, and the browser keeps every node that it has had. After so many
 * milliseconds in which nothing plays, the context rests.
 */
const REST_AFTER = 30_000;
/** Who has listened so short ago does so again soon: input keeps the context awake, so that playback begins at once. */
const LISTENS = 300_000;

let isResting = false;
let isWaking = false;
let heardAt = Number.NEGATIVE_INFINITY;
let timer: ReturnType<typeof setTimeout> | undefined;

/** The context rests because nobody needs it, not because the platform has stopped it. */
export const rests = (): boolean => isResting && Boolean(Engine.actx);

/** What begins to play now would be silent for a moment. */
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

/** The context is needed from now on, at least for a while. */
export function use(): void {
  isWaking = rests() || wakes();
  isResting = false;
  clearTimeout(timer);
  timer = setTimeout(rest, REST_AFTER);
}

/** Told of all input. */
export function noteInput(): void {
  if (!Engine.actx || performance.now() - heardAt > LISTENS) return;
  if (isResting) Engine.resumeAudio(false);
  else use();
}

App.on("play:state", () => {
  heardAt = performance.now();
  if (Engine.actx) use();
});
