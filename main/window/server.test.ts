/*
 * Starts one `EditorServer` on a free local port over a temporary folder and sends it HTTP
 * requests, some through `ask` and some as raw text on a socket. The tests share this server and
 * folder, so their order matters: once `keepFiles` has run, `index.html` holds other text on the
 * disk, and later tests still get "editor" only because the server answers from memory.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, it } from "vitest";
import { EditorServer, HOST, ORIGIN } from "./server";

const folder = mkdtempSync(join(tmpdir(), "kivrel-editor-"));
const server = new EditorServer(folder);
const cookie = `${server.cookie.name}=${server.cookie.value}`;

beforeAll(async () => {
  writeFileSync(join(folder, "index.html"), "editor");
  // The port is 0 until this has finished, so no request may be sent earlier.
  await server.listen();
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

/**
 * Resolves with the status and the whole body. `path` may be a full address, as a browser sends it
 * to a proxy. A body turns the request into a POST.
 */
async function ask(path: string, headers: Record<string, string>, body?: string): Promise<[number, string]> {
  const options = { port: server.port, host: "127.0.0.1", path, headers, method: body ? "POST" : "GET" };
  return new Promise((done, fail) => {
    const asked = request(options, async (answer) => done([answer.statusCode ?? 0, await text(answer)]));
    asked.on("error", fail).end(body);
  });
}

const REFUSED = [403, "Forbidden"];

it("shows the editor only to the browser with this run's secret, at the editor's own address", async () => {
  const page = `${ORIGIN}/index.html`;
  expect(await ask(page, { host: HOST, cookie })).toEqual([200, "editor"]);
  expect(await ask("/index.html", { host: HOST, cookie: `a=b; ${cookie}` })).toEqual([200, "editor"]);
  expect((await ask(`${ORIGIN}/boot`, { host: HOST }))[0]).toBe(200);

  // A request without a valid cookie is redirected once, because the browser may have lost its cookie. The second
  // request is refused.
  for (const given of [
    "",
    "a",
    cookie.replace(/.$/, "x"),
    cookie.replace(/.$/, "é"),
    "é".repeat(cookie.length),
  ]) {
    // Header values are sent as Latin-1, so this conversion puts the UTF-8 bytes of "é" on the
    // wire unchanged.
    const headers = { host: HOST, cookie: Buffer.from(given).toString("latin1") };
    // `giveSecret` is still the empty function here, so the redirect brings no cookie and the
    // second request fails too.
    expect(await ask(page, headers)).toEqual([307, ""]);
    expect(await ask(`${page}?again`, headers)).toEqual(REFUSED);
  }
  expect(await ask("/index.html", { host: `127.0.0.1:${server.port}`, cookie })).toEqual(REFUSED);
  expect(await ask("http://example.com/index.html", { host: "example.com", cookie })).toEqual(REFUSED);
  expect(await ask("http://example.com/index.html", { host: HOST, cookie })).toEqual(REFUSED);
  // The address begins with `ORIGIN`, but a dot follows instead of a slash, so it belongs to
  // another host.
  expect(await ask(`${ORIGIN}.example.com/`, { host: HOST, cookie })).toEqual(REFUSED);
  expect(await ask("/boot", { host: "example.com" })).toEqual(REFUSED);
});

it("goes on serving the editor's files when a new version has replaced them on the disk", async () => {
  const put = (name: string, text: string) => writeFileSync(join(folder, name), text);
  put("part.js", "old part");
  put(
    "offline-files.js",
    `self.offlineFiles = ${JSON.stringify({ files: { "./index.html": "", "./part.js": "" } })};`,
  );
  // Must run before the files are changed below, because it reads their contents at this moment.
  await server.keepFiles();
  rmSync(join(folder, "part.js"));
  put("index.html", "new editor");
  put("later.txt", "later");
  const headers = { host: HOST, cookie };
  expect(await ask("/?x=1", headers)).toEqual([200, "editor"]);
  // Bytes 4 to 7 of "old part" are "part", so ranges work for files kept in memory as well.
  expect(await ask("/part.js", { ...headers, range: "bytes=4-7" })).toEqual([206, "part"]);
  // This file isn't in the list of kept files, so it is read from the disk.
  expect(await ask("/later.txt", headers)).toEqual([200, "later"]);
});

it("survives whoever asks for nonsense or hangs up at once", async () => {
  const head = `HTTP/1.1\r\nHost: ${HOST}\r\nCookie: ${cookie}\r\n`;
  const rude = [
    "CONNECT a:1 HTTP/1.1\r\nHost: a:1\r\n\r\n",
    `GET / ${head}Upgrade: websocket\r\nConnection: Upgrade\r\n\r\n`,
    `GET /%ff%00 ${head}\r\n`,
    `POST /file/x ${head}Origin: ${ORIGIN}\r\nContent-Length: 99\r\n\r\nx`,
    "\0\0\0",
  ];
  for (const text of rude) {
    const socket = connect(server.port, "127.0.0.1");
    // Without a listener, an error of the socket would be thrown and end the test run.
    socket.on("error", () => {});
    await new Promise<void>((sent) => socket.write(text, () => sent()));
    socket.resetAndDestroy();
  }
  expect(await ask("/index.html", { host: HOST, cookie })).toEqual([200, "editor"]);
});

it("opens no tunnels", async () => {
  const socket = connect(server.port, "127.0.0.1");
  socket.write("CONNECT example.com:443 HTTP/1.1\r\nHost: example.com:443\r\n\r\n");
  // `text` resolves only when the server has ended the connection, so this also shows that the
  // socket isn't left open.
  expect(await text(socket)).toContain("403 Forbidden");
});

it("takes bytes once for each ticket, and only from the editor's page", async () => {
  const got: string[] = [];
  const ticket = await server.expect(async (bytes) => {
    got.push(await text(bytes));
  });
  const headers = { host: HOST, cookie, origin: ORIGIN };
  // Refused attempts don't use up the ticket, because the receiver is removed only after the
  // cookie and the origin have been checked. That is why "e" still arrives below, while "f" comes
  // too late.
  expect(await ask(ticket, { ...headers, origin: "http://example.com" }, "a")).toEqual(REFUSED);
  expect(await ask(ticket, { host: HOST, cookie }, "b")).toEqual(REFUSED);
  expect(await ask(ticket, { host: HOST, origin: ORIGIN }, "c")).toEqual(REFUSED);
  expect(await ask("/file/none", headers, "d")).toEqual(REFUSED);
  expect(await ask(ticket, headers, "e")).toEqual([204, ""]);
  expect(await ask(ticket, headers, "f")).toEqual(REFUSED);
  expect(got).toEqual(["e"]);

  const full = await server.expect(() =>
    Promise.reject(Object.assign(new Error("ENOSPC"), { code: "ENOSPC" })),
  );
  const [status, body] = await ask(full, headers, "g");
  expect([status, JSON.parse(body).message]).toEqual([500, "Ổ đĩa đã đầy"]);
});
