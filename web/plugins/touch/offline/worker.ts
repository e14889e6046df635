/** The page's side of the service worker. */
import { PWA } from "../offline-api";
import type { CacheInfo, WorkerMessage } from "./messages";

const PATIENCE = 3000;
const HALF_AN_HOUR = 1_800_000;

/** The answer of the worker that serves this page; null when there is none. */
export function askWorker<T>(type: WorkerMessage["type"]): Promise<T | null> {
  const worker = navigator.serviceWorker?.controller;
  if (!worker) return Promise.resolve(null);
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => resolve(data);
    setTimeout(resolve, PATIENCE, null);
    worker.postMessage({ type } satisfies WorkerMessage, [port2]);
  });
}

/** Calls back for each new version that waits. */
function watch(registration: ServiceWorkerRegistration, waits: (worker: ServiceWorker) => void): void {
  const follow = () => {
    const worker = registration.installing;
    worker?.addEventListener("statechange", () => {
      // Without a worker before it, it is the first one and takes over by itself.
      if (worker.state === "installed" && navigator.serviceWorker.controller) waits(worker);
    });
  };
  follow();
  registration.addEventListener("updatefound", follow);
  if (registration.waiting && navigator.serviceWorker.controller) waits(registration.waiting);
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
  setInterval(check, HALF_AN_HOUR);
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
