/*
 * Checks the file server with real HTTP requests to a temporary folder. The tests share one
 * server, which `beforeAll` starts on a free port after it has filled the folder; `get` asks the
 * server for that port at each request. Files beside the served folder show that requests can't
 * get out of it.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer, request, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { serve, serveOrFind } from "./serve.mjs";

const base = mkdtempSync(join(tmpdir(), "kivrel-serve-"));
let server: Server;

beforeAll(async () => {
  mkdirSync(join(base, "web/sub"), { recursive: true });
  // This name begins with "web" too, so a check that compares paths without a separator at the end
  // would let "/../web-other/x.txt" through.
  mkdirSync(join(base, "web-other"));
  // Each digit equals its own offset, so the body of a partial answer shows which bytes were sent.
  for (const name of ["web/index.html", "web/a b.js", "web-other/x.txt", "secret.txt"])
    writeFileSync(join(base, name), "0123456789");
  writeFileSync(join(base, "web/empty.css"), "");
  ({ server } = await serve(join(base, "web")));
});

afterAll(() => {
  server.close();
  rmSync(base, { recursive: true });
});

/** Sends the path without normalising it, so that a test can request "..". */
function get(path: string, range?: string): Promise<{ status?: number; body: string }> {
  const { port } = server.address() as AddressInfo;
  return new Promise((done, fail) => {
    const asked = request({ port, host: "127.0.0.1", path, headers: range ? { range } : {} }, (response) => {
      let body = "";
      response.on("data", (chunk) => (body += chunk));
      response.on("end", () => done({ status: response.statusCode, body }));
    });
    asked.on("error", fail).end();
  });
}

// "%2f" becomes a slash only when decoded: "/sub/..%2f..%2fsecret.txt" then leads to the file
// above the served folder. "/sub" exists but is a folder, so it counts as not found.
it.each([
  ["/", 200, "0123456789"],
  ["/a%20b.js?v=1", 200, "0123456789"],
  ["/empty.css", 200, ""],
  ["/none.js", 404, "Not found"],
  ["/sub", 404, "Not found"],
  ["/../secret.txt", 403, "Forbidden"],
  ["/%2e%2e/secret.txt", 403, "Forbidden"],
  ["/sub/..%2f..%2fsecret.txt", 403, "Forbidden"],
  ["/../web-other/x.txt", 403, "Forbidden"],
  ["/%zz", 400, "Bad request"],
  ["/a%00", 400, "Bad request"],
])("answers %s with %i", async (path, status, body) => {
  expect(await get(path)).toEqual({ status, body });
});

// On Windows only administrators can create symbolic links.
it.runIf(process.platform !== "win32")("follows no link out of the folder", async () => {
  symlinkSync(join(base, "secret.txt"), join(base, "web/link.txt"));
  expect(await get("/link.txt")).toEqual({ status: 403, body: "Forbidden" });
});

// The file has 10 bytes. "-3" means the last three, from 10 - 3 = 7; an end of 99 is cut to 9; a
// start of 10 lies behind the last byte, hence 416.
it.each([
  ["bytes=2-4", 206, "234"],
  ["bytes=7-", 206, "789"],
  ["bytes=-3", 206, "789"],
  ["bytes=5-99", 206, "56789"],
  ["bytes=10-", 416, ""],
])("gives the range %s", async (range, status, body) => {
  expect(await get("/index.html", range)).toEqual({ status, body });
});

it("a taken port is told apart from the same page that is already served there", async () => {
  const { port } = server.address() as AddressInfo;
  expect(await serveOrFind(join(base, "web"), port)).toEqual({ url: `http://127.0.0.1:${port}/` });
  const other = createServer((_request, response) => response.end("something else"));
  await new Promise<void>((done) => other.listen(0, "127.0.0.1", done));
  expect(await serveOrFind(join(base, "web"), (other.address() as AddressInfo).port)).toBeNull();
  other.close();
});
