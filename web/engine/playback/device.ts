import { Engine } from "./api";

/** An audio context that can be connected to another device. Only some browsers offer this. */
interface Connectable extends AudioContext {
  setSinkId?(id: string | { type: "none" }): Promise<void>;
}

/** Audio contexts whose device is gone. Browsers don't look for another one by themselves. */
const withLostDevice = new WeakSet<AudioContext>();

/** Audio contexts that began without any device. They run, but stay silent. */
const startedWithoutDevice = new WeakSet<AudioContext>();

async function hasOutput(): Promise<boolean> {
  const devices = (await navigator.mediaDevices?.enumerateDevices().catch(() => [])) ?? [];
  return devices.some(({ kind }) => kind === "audiooutput");
}

export const hasLostDevice = (context: AudioContext): boolean => withLostDevice.has(context);

/**
 * Connects the sound to the device that the system uses now. Browsers don't look for a new device by themselves, so the
 * output is first turned off (`none`) and then set to the system's device again.
 */
export async function findDevice(context: Connectable): Promise<void> {
  if (!(await hasOutput()) || context.state === "closed") return;
  withLostDevice.delete(context);
  startedWithoutDevice.delete(context);
  try {
    await context.setSinkId?.({ type: "none" });
    await context.setSinkId?.("");
    await context.suspend();
    await context.resume();
  } catch {
    withLostDevice.add(context);
  }
}

/** Notes when the context loses its device, or if there was none from the start. */
export function watchDevice(context: AudioContext): void {
  void hasOutput().then((has) => has || startedWithoutDevice.add(context));
  context.addEventListener("error", () => withLostDevice.add(context));
}

navigator.mediaDevices?.addEventListener("devicechange", () => {
  const { actx } = Engine;
  if (!actx) return;
  const isStopped = Engine.playing && actx.state !== "running";
  if (hasLostDevice(actx) || startedWithoutDevice.has(actx) || isStopped) void findDevice(actx);
});
