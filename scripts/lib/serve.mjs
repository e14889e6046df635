import { closeSync, createReadStream, fstatSync, openSync, readFileSync, realpathSync } from "node:fs";
import { createServer } from "node:http";
import { extname, join, resolve, sep } from "node:path";
import { pipeline } from "node:stream";

const CONTENT_TYPES = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".wasm": "application/wasm",
  ".map": "application/json",
  ".webmanifest": "application/manifest+json",
};

/**
 * Returns the first and last byte that a Range header asks for. Null means the whole file; undefined means that the
 * range lies outside the file.
 */
function range(header, size) {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header ?? "");
  if (!match || (!match[1] && !match[2])) return null;
  const first = match[1] ? Number(match[1]) : Math.max(0, size - Number(match[2]));
  const last = match[1] && match[2] ? Math.min(Number(match[2]), size - 1) : size - 1;
  return first <= last ? { first, last } : undefined;
}

/**
 * Finds the file for the address of a request, on the disk or among the files in memory (`kept`). Returns an HTTP
 * status code if the file can't be served.
 */
function open(folder, url, kept) {
  let path;
  try {
    // The address is not parsed with `URL`, which would silently resolve "..": such addresses must be refused.
    path = decodeURIComponent(url.replace(/^\w+:\/\/[^/]*/, "").replace(/[?#].*$/s, "")) || "/";
    if (path.includes("\0")) return 400;
  } catch {
    return 400;
  }
  const name = path.endsWith("/") ? `${path}index.html` : path;
  const content = kept?.get(name);
  if (content) return { file: name, content, size: content.length };
  const root = realpathSync(folder);
  const isInFolder = (file) => file === root || file.startsWith(root.endsWith(sep) ? root : root + sep);
  const requested = resolve(join(root, name));
  if (!isInFolder(requested)) return 403;
  try {
    const file = realpathSync(requested);
    if (!isInFolder(file)) return 403;
    // The size and the content are read through one file descriptor, because the file may be replaced in between.
    const fd = openSync(file, "r");
    const stat = fstatSync(fd);
    if (stat.isFile()) return { file, fd, size: stat.size };
    closeSync(fd);
    return 404;
  } catch {
    return 404;
  }
}

const REFUSALS = { 400: "Bad request", 403: "Forbidden", 404: "Not found" };

/**
 * Answers a request with a file from the folder. Supports byte ranges, which videos need for seeking. `kept` contains
 * files in memory, by their paths from the folder, such as "/index.html". They are sent instead of those on the disk.
 */
export function sendFile(folder, request, response, kept) {
  const found = open(folder, request.url, kept);
  if (typeof found === "number") {
    response.writeHead(found, { "Content-Type": "text/plain" }).end(REFUSALS[found]);
    return;
  }
  const { file, fd, content, size } = found;
  const part = range(request.headers.range, size);
  const { first, last } = part ?? { first: 0, last: size - 1 };
  if (part === undefined) response.writeHead(416, { "Content-Range": `bytes */${size}` });
  else
    response.writeHead(part ? 206 : 200, {
      "Content-Type": CONTENT_TYPES[extname(file).toLowerCase()] ?? "application/octet-stream",
      "Content-Length": last - first + 1,
      "Accept-Ranges": "bytes",
      "Cache-Control": "no-cache",
      ...(part && { "Content-Range": `bytes ${first}-${last}/${size}` }),
    });
  if (part === undefined || request.method === "HEAD" || size === 0) {
    if (fd !== undefined) closeSync(fd);
    response.end();
    return;
  }
  if (content) {
    response.end(content.subarray(first, last + 1));
    return;
  }
  // Errors are ignored, because the client may close the connection at any time.
  pipeline(createReadStream(file, { fd, start: first, end: last }), response, () => {});
}

/** Serves a folder on 127.0.0.1. Resolves with the server and its URL. */
export function serve(folder, port = 0) {
  const server = createServer((request, response) => sendFile(folder, request, response));
  return new Promise((done, fail) => {
    server.once("error", fail);
    server.listen(port, "127.0.0.1", () =>
      done({ server, url: `http://127.0.0.1:${server.address().port}/` }),
    );
  });
}

/** Whether the page at this address is the one in the folder. */
async function isServed(folder, url) {
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(2000) });
    return (await response.text()) === readFileSync(join(folder, "index.html"), "utf8");
  } catch {
    return false;
  }
}

/**
 * Serves a folder like `serve`. If the port is already in use, resolves with only the URL if the same page is served
 * there, and with null if another program uses the port.
 */
export async function serveOrFind(folder, port) {
  try {
    return await serve(folder, port);
  } catch (error) {
    if (error.code !== "EADDRINUSE" && error.code !== "EACCES") throw error;
    const url = `http://127.0.0.1:${port}/`;
    return (await isServed(folder, url)) ? { url } : null;
  }
}
