/**
 * The service worker. It stores every file of the program in a cache, so that the program starts without a network. A
 * new version is downloaded in the background and waits for the page's consent. The previous version is kept, so that
 * users can go back. Pages that are still open keep the files of the version with which they were loaded.
 *
 * This script is built as a separate file and shares no code with the page.
 */
import type { CacheInfo, CacheMeta, WorkerMessage } from "./messages";

interface Waitable extends Event {
  waitUntil(work: Promise<unknown>): void;
}

interface FetchEvent extends Waitable {
  readonly request: Request;
  /**
   * Id of the page or worker that needs the file. A page that is just being opened has no id yet; this is then the id
   * of the page that was open before.
   */
  readonly clientId: string;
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
  /** `files` contains the hash of each file. Pages have no hash. Instead, their text contains `build` near the end. */
  offlineFiles: { version: string; build: string; files: Record<string, string> };
  registration: Pick<ServiceWorkerRegistration, "scope" | "active" | "waiting" | "installing">;
  clients: { claim(): Promise<void>; matchAll(options: object): Promise<{ id: string }[]> };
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
const MISSING = "Ngoại tuyến: chưa có tệp này trong bộ nhớ đệm";

const ignoringQuery = { ignoreSearch: true };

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

/**
 * Downloads a file of this build. Rejects if the server sends anything else: while it is being updated, it may still
 * have the file of the previous build, or only the first part of the new one.
 */
async function download(path: string): Promise<Response> {
  const integrity = files[path];
  const response = await fetch(path, { cache: "reload", integrity });
  const isRight = response.ok && (integrity || (await response.clone().text()).includes(build));
  if (!isRight) throw new Error(`${path} không thuộc bản ${build}`);
  return storable(response);
}

async function install(): Promise<void> {
  const cache = await caches.open(CACHE);
  const keep = async (path: string) => {
    // An earlier attempt may have been interrupted after it had stored this file.
    if (!(await cache.match(path))) await cache.put(path, await download(path));
  };
  const results = await Promise.allSettled(["./", ...Object.keys(files)].map(keep));
  // The first version starts immediately. If one of its files is missing, it is downloaded when it is first needed.
  if (!scope.registration.active) return scope.skipWaiting();
  // An incomplete version must not replace the one that is in use, so the installation fails. The browser tries again
  // at its next check for updates.
  const failures = results.flatMap((result) => (result.status === "rejected" ? [result.reason] : []));
  if (!failures.length) return;
  // If the storage is full, delete what was downloaded of the new version, because the user's work needs the space
  // more.
  const { current, previous } = await readMeta();
  const isFull = failures.some(({ name }) => name === "QuotaExceededError");
  if (isFull && CACHE !== current && CACHE !== previous) await caches.delete(CACHE);
  throw failures[0];
}

/**
 * Returns the name of the cache from which each open page was loaded, by the page's id. The page goes on getting its
 * files from there. Call this before new pages are loaded from another cache.
 */
async function notePages(meta: CacheMeta): Promise<{ pages: Record<string, string> }> {
  const usual = meta.pinned ?? meta.current ?? CACHE;
  const open = await scope.clients.matchAll({ type: "all", includeUncontrolled: true });
  return { pages: Object.fromEntries(open.map(({ id }) => [id, meta.pages?.[id] ?? usual])) };
}

async function activate(): Promise<void> {
  const before = await readMeta();
  const { pages } = await notePages(before);
  const replaced = before.current === CACHE ? before.previous : before.current;
  const versions = [CACHE, replaced];
  const pinned = versions.includes(before.pinned ?? undefined) ? before.pinned : null;
  try {
    await writeMeta({ current: CACHE, previous: replaced, pinned, pages });
    await deleteExcept([...versions, META, ...Object.values(pages)]);
  } finally {
    await scope.clients.claim();
  }
}

/** Deletes the caches of all versions but those that are still needed. */
async function deleteExcept(needed: (string | null | undefined)[]): Promise<void> {
  const old = (await caches.keys()).filter((name) => name.startsWith(PREFIX) && !needed.includes(name));
  // The browser may be downloading an even newer version into one of the `old` caches. Then keep them all. They are
  // deleted when that version starts.
  const { installing, waiting } = scope.registration;
  if (!installing && !waiting) await Promise.all(old.map((name) => caches.delete(name)));
}

/** Some servers answer with a page when a file is missing, for example because a newer version has replaced it. */
const isPageInstead = (key: Request | string, { headers }: Response) =>
  typeof key !== "string" &&
  !/\.html$/.test(pathOf(key)) &&
  headers.get("Content-Type")?.startsWith("text/html");

function keepCopy(key: Request | string, response: Response): void {
  void Promise.all([caches.open(CACHE), storable(response.clone())]).then(([cache, file]) =>
    cache.put(key, file).catch(() => {}),
  );
}

async function fromNetwork(key: Request | string, keep: boolean): Promise<Response> {
  const response = await fetch(key).catch(() => null);
  if (response?.ok) {
    if (keep && !isPageInstead(key, response)) keepCopy(key, response);
    return response;
  }
  // The page may still run the previous version of the app, whose files are no longer on the server. So search all
  // caches.
  const kept = await caches.match(key, ignoringQuery);
  const headers = { "Content-Type": "text/plain; charset=utf-8" };
  return kept ?? response ?? new Response(MISSING, { status: 504, headers });
}

const pathOf = ({ url }: Request) => url.slice(scope.registration.scope.length).replace(/[?#].*/, "");

async function answer({ request, clientId }: FetchEvent): Promise<Response> {
  const { pinned, pages } = await readMeta();
  const opensPage = request.mode === "navigate";
  // Addresses that aren't files of the app open the editor. `pinned` is the cache of an older version, if the user has
  // gone back to one.
  const key = opensPage && !(`./${pathOf(request)}` in files) ? EDITOR : request;
  const name = (opensPage ? null : pages?.[clientId]) ?? pinned ?? CACHE;
  const cache = await caches.open(name);
  return (await cache.match(key, ignoringQuery)) ?? fromNetwork(key, name === CACHE);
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
    await writeMeta({ ...meta, ...(await notePages(meta)), pinned: previous });
    return { ok: true, pinned: previous };
  }
  if (type === "UNPIN") {
    await writeMeta({ ...meta, ...(await notePages(meta)), pinned: null });
    return { ok: true };
  }
  if (type === "SKIP_WAITING") await scope.skipWaiting();
  return undefined;
}

scope.addEventListener("install", (event) => event.waitUntil(install()));
scope.addEventListener("activate", (event) => event.waitUntil(activate()));
scope.addEventListener("fetch", (event) => {
  if (isFile(event.request)) event.respondWith(answer(event));
});
scope.addEventListener("message", (event) => {
  if (!event.data) return;
  event.waitUntil(reply(event.data).then((text) => text && event.ports[0]?.postMessage(text)));
});
