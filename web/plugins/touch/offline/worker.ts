/** Communicates with the service worker. */
import { PWA } from "../offline-api";
import type { CacheInfo, WorkerMessage } from "./messages";

const ANSWER_TIMEOUT_MS = 3000;
const UPDATE_CHECK_INTERVAL_MS = 1_800_000;

/** Sends a message to the service worker and returns its answer. Resolves with null if none is running. */
export function askWorker<T>(type: WorkerMessage["type"]): Promise<T | null> {
  const worker = navigator.serviceWorker?.controller;
  if (!worker) return Promise.resolve(null);
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => resolve(data);
    setTimeout(resolve, ANSWER_TIMEOUT_MS, null);
    worker.postMessage({ type } satisfies WorkerMessage, [port2]);
  });
}

/** Calls `onWaiting` for each new version of the app that is ready to be installed. */
function watch(registration: ServiceWorkerRegistration, onWaiting: (worker: ServiceWorker) => void): void {
  const watchInstallation = () => {
    const worker = registration.installing;
    worker?.addEventListener("statechange", () => {
      // The very first service worker needs no consent from the user, because no older version is running.
      if (worker.state === "installed" && navigator.serviceWorker.controller) onWaiting(worker);
    });
  };
  watchInstallation();
  registration.addEventListener("updatefound", watchInstallation);
  if (registration.waiting && navigator.serviceWorker.controller) onWaiting(registration.waiting);
}

function linkManifest(): void {
  if (document.querySelector('link[rel="manifest"]')) return;
  document.head.append(
    Object.assign(document.createElement("link"), { rel: "manifest", href: "manifest.webmanifest" }),
  );
}

export async function register(waits: (worker: ServiceWorker) => void): Promise<void> {
  if (!("serviceWorker" in navigator)) return;
  linkManifest();
  try {
    PWA.reg = await navigator.serviceWorker.register("./sw.js", { updateViaCache: "none" });
  } catch (error) {
    console.warn("[PWA] không đăng ký được service worker:", (error as Error).message);
    return;
  }
  watch(PWA.reg, waits);
  const check = () => void PWA.checkUpdate();
  setInterval(check, UPDATE_CHECK_INTERVAL_MS);
  document.addEventListener("visibilitychange", () => document.hidden || check());
  window.addEventListener("online", check);
  window.addEventListener("pageshow", check);
}

export const worker = {
  reg: null,

  swInfo: () => askWorker<CacheInfo>("INFO"),

  async checkUpdate() {
    const looked = await PWA.reg?.update().catch(() => null);
    return looked !== null;
  },
};
