/**
 * The service worker. It stores every file of the program in a cache, so that the program starts without a network. A
 * new version is downloaded in the background and waits for the page's consent. The previous version is kept, so that
 * users can go back.
 *
 * This script is built as a separate file and shares no code with the page.
 */
import type { CacheInfo, CacheMeta, WorkerMessage } from "./messages";

interface Waitable extends Event {
  waitUntil(work: Promise<unknown>): void;
}

interface FetchEvent extends Waitable {
  readonly request: Request;
  respondWith(answer: Promise<Response>): void;
}

interface MessageToWorker extends Waitable {
  readonly data: WorkerMessage | null;
  readonly ports: readonly MessagePort[];
}

/**
 * The part of the service worker types that this file uses. TypeScript can't load the complete types together with
 * those of pages.
 */
interface WorkerScope {
  offlineFiles: { version: string; build: string; files: string[] };
  registration: { scope: string };
  clients: { claim(): Promise<void> };
  importScripts(address: string): void;
  skipWaiting(): Promise<void>;
  addEventListener(type: "install" | "activate", listener: (event: Waitable) => void): void;
  addEventListener(type: "fetch", listener: (event: FetchEvent) => void): void;
  addEventListener(type: "message", listener: (event: MessageToWorker) => void): void;
}

const scope = self as unknown as WorkerScope;
// `offline-files.js` lists the files of the app. Browsers check the scripts that a service worker imports for
// changes. So they notice a new version of the app even if only the list has changed.
scope.importScripts("./offline-files.js");

const { version, build, files } = scope.offlineFiles;
const PREFIX = "svl-";
/**
 * Name of the cache for this build. Two builds of the same version need separate caches, or the open page would
 * receive files of the other build.
 */
const CACHE = `${PREFIX}${version}-${build}`;
const META = `${PREFIX}meta`;
const META_KEY = "meta";
const EDITOR = "./index.html";
const PRECACHE = ["./", ...files];
const MISSING = "Ngoại tuyến: chưa có tệp này trong bộ nhớ đệm";

const anywhere = { ignoreSearch: true };

async function readMeta(): Promise<CacheMeta> {
  try {
    const found = await (await caches.open(META)).match(META_KEY);
    return found ? await found.json() : {};
  } catch {
    return {};
  }
}

async function writeMeta(meta: CacheMeta): Promise<void> {
  const headers = { "Content-Type": "application/json" };
  await (await caches.open(META)).put(META_KEY, new Response(JSON.stringify(meta), { headers }));
}

/** Returns a response that can be stored. Browsers refuse to open a page from a redirected response. */
async function storable(response: Response): Promise<Response> {
  if (!response.redirected) return response;
  const { status, headers } = response;
  return new Response(await response.blob(), { status, headers });
}

async function install(): Promise<void> {
  const cache = await caches.open(CACHE);
  const keep = async (path: string) => {
    const response = await fetch(path, { cache: "reload" });
    if (response.ok) await cache.put(path, await storable(response));
  };
  // A file that can't be downloaded now is downloaded again and stored when it is first needed.
  await Promise.allSettled(PRECACHE.map(keep));
  // If no older version of the app is in use, this version can start immediately.
  if (!(await readMeta()).current) await scope.skipWaiting();
}

async function activate(): Promise<void> {
  const meta = await readMeta();
  if (meta.current && meta.current !== CACHE) meta.previous = meta.current;
  meta.current = CACHE;
  const keep = [CACHE, META, meta.previous];
  if (!keep.includes(meta.pinned ?? undefined)) meta.pinned = null;
  await writeMeta(meta);
  const old = (await caches.keys()).filter((name) => name.startsWith(PREFIX) && !keep.includes(name));
  await Promise.all(old.map((name) => caches.delete(name)));
  await scope.clients.claim();
}

function keepCopy(key: Request | string, response: Response): void {
  void Promise.all([caches.open(CACHE), storable(response.clone())]).then(([cache, file]) =>
    cache.put(key, file).catch(() => {}),
  );
}

async function fromNetwork(key: Request | string, keep: boolean): Promise<Response> {
  const response = await fetch(key).catch(() => null);
  if (response?.ok) {
    if (keep) keepCopy(key, response);
    return response;
  }
  // The page may still run the previous version of the app, whose files are no longer on the server. So search all
  // caches.
  const kept = await caches.match(key, anywhere);
  const headers = { "Content-Type": "text/plain; charset=utf-8" };
  return kept ?? response ?? new Response(MISSING, { status: 504, headers });
}

const pathOf = ({ url }: Request) => url.slice(scope.registration.scope.length).replace(/[?#].*/, "");

async function answer(request: Request): Promise<Response> {
  const { pinned } = await readMeta();
  // Addresses that aren't files of the app open the editor.
  const opensEditor = request.mode === "navigate" && !files.includes(`./${pathOf(request)}`);
  const key = opensEditor ? EDITOR : request;
  const cache = await caches.open(pinned ?? CACHE);
  return (await cache.match(key, anywhere)) ?? fromNetwork(key, !pinned);
}

/**
 * Whether the request is for a file of the app, which can be cached. Responses of the server's API change and must
 * not be cached.
 */
function isFile({ method, url }: Request): boolean {
  const path = url.startsWith(scope.registration.scope) ? url.slice(scope.registration.scope.length) : null;
  return method === "GET" && path !== null && !/^(api\/|sw\.js)/.test(path);
}

async function reply({ type }: WorkerMessage): Promise<object | undefined> {
  const meta = await readMeta();
  const { current = CACHE, previous = null, pinned = null } = meta;
  if (type === "INFO") {
    const names = (await caches.keys()).filter((name) => name !== META);
    return { version, current, previous, pinned, caches: names } satisfies CacheInfo;
  }
  if (type === "ROLLBACK") {
    if (!previous) return { ok: false };
    await writeMeta({ ...meta, pinned: previous });
    return { ok: true, pinned: previous };
  }
  if (type === "UNPIN") {
    await writeMeta({ ...meta, pinned: null });
    return { ok: true };
  }
  if (type === "SKIP_WAITING") await scope.skipWaiting();
  return undefined;
}

scope.addEventListener("install", (event) => event.waitUntil(install()));
scope.addEventListener("activate", (event) => event.waitUntil(activate()));
scope.addEventListener("fetch", (event) => {
  if (isFile(event.request)) event.respondWith(answer(event.request));
});
scope.addEventListener("message", (event) => {
  if (!event.data) return;
  event.waitUntil(reply(event.data).then((text) => text && event.ports[0]?.postMessage(text)));
});
