import { randomBytes, timingSafeEqual } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Duplex, Readable } from "node:stream";
import { sendFile } from "../../scripts/lib/serve.mjs";
import { failure } from "./failure";

/**
 * Host name of the editor's page. It must never change, because the browser stores the page's data by its address.
 */
export const HOST = "app.kivrel.localhost";
export const ORIGIN = `http://${HOST}`;
const COOKIE = "kivrel";
/**
 * Added to the address when a request without a valid cookie is redirected. A second request without a valid cookie
 * is refused.
 */
const SECOND_REQUEST = "?again";

/** Blank page in the editor's background colour, which the browser shows until the editor is loaded. */
const BLANK_PAGE = `<!doctype html><meta name="color-scheme" content="dark"><title>Kivrel</title>
<style>html{background:#15171b}</style>`;

type BytesReceiver = (bytes: Readable) => Promise<void>;

function sameText(a: string, b: string): boolean {
  const [first, second] = [Buffer.from(a), Buffer.from(b)];
  return first.length === second.length && timingSafeEqual(first, second);
}

/**
 * Refuses a request for a tunnel or a web socket. Errors of the socket are ignored, because the client may have
 * closed it.
 */
function refuseTunnel(_request: IncomingMessage, socket: Duplex): void {
  socket.on("error", () => {});
  socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
}

/**
 * The local web server for the editor's page. The browser uses the server as its proxy for plain HTTP, so requests
 * for any address may arrive, and any program on the machine can connect. The server therefore answers only requests
 * for the editor's own address, and only with the secret cookie of this run.
 */
export class EditorServer {
  readonly secret = randomBytes(32).toString("hex");
  readonly cookie = { name: COOKIE, value: this.secret };
  port = 0;
  private readonly files = new Map<string, Uint8Array>();
  private readonly receivers = new Map<string, BytesReceiver>();
  /** True when the browser has loaded its first page from this server. */
  booted = false;
  /**
   * Sets the secret cookie in the browser. This empty function is replaced by the real one when the editor's window
   * opens. The function is called repeatedly, because the browser loses the cookie when its network process restarts.
   */
  giveSecret: () => Promise<unknown> = async () => {};

  // Long films take many minutes to arrive from a stick or over a network. Node.js would end their requests after five.
  private readonly server = createServer({ requestTimeout: 0 }, (request, response) => {
    this.answer(request, response).catch((error) => {
      console.error(error);
      // If a part of the answer has been sent already, closing the connection is the only way to report the error.
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });

  constructor(private readonly folder: string) {
    // The server answers file requests only; tunnels and web sockets are refused.
    this.server.on("connect", refuseTunnel);
    this.server.on("upgrade", refuseTunnel);
  }

  async listen(): Promise<void> {
    await new Promise<void>((done, fail) => {
      this.server.once("error", fail);
      this.server.listen(0, "127.0.0.1", done);
    });
    this.port = (this.server.address() as AddressInfo).port;
  }

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  /**
   * Keeps all files of the editor in memory. The page loads some of them only when they are needed, and by then a new
   * version may have replaced them on the disk. They take a few megabytes.
   */
  async keepFiles(): Promise<void> {
    const list = await readFile(join(this.folder, "offline-files.js"), "utf8");
    const { files } = JSON.parse(list.slice(list.indexOf("{"), list.lastIndexOf("}") + 1));
    for (const path of Object.keys(files).map((name) => name.slice(1)))
      this.files.set(path, await readFile(join(this.folder, path)));
  }

  /** Returns an address to which the page can send bytes once. `receiveBytes` is called with these bytes. */
  async expect(receiveBytes: BytesReceiver): Promise<string> {
    await this.giveSecret();
    const ticket = randomBytes(16).toString("hex");
    this.receivers.set(ticket, receiveBytes);
    return `/file/${ticket}`;
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url = "", method = "" } = request;
    const ours = (url.startsWith("/") || url.startsWith(`${ORIGIN}/`)) && request.headers.host === HOST;
    const path = url.replace(ORIGIN, "");
    const reads = method === "GET" || method === "HEAD";
    if (ours && path === "/boot") {
      this.booted = true;
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(BLANK_PAGE);
    } else if (!ours) refuse(response);
    else if (!this.hasSecret(request)) {
      if (!reads || path.includes("?")) return refuse(response);
      await this.giveSecret();
      response.writeHead(307, { Location: path + SECOND_REQUEST }).end();
    } else if (method === "POST") await this.receiveBytes(path, request, response);
    else if (reads) sendFile(this.folder, request, response, this.files);
    else refuse(response);
  }

  private hasSecret(request: IncomingMessage): boolean {
    const cookies = (request.headers.cookie ?? "").split("; ");
    return cookies.some((cookie) => sameText(cookie, `${COOKIE}=${this.secret}`));
  }

  private async receiveBytes(
    path: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const ticket = path.replace("/file/", "");
    const receiveBytes = this.receivers.get(ticket);
    if (!receiveBytes || request.headers.origin !== ORIGIN) return refuse(response);
    this.receivers.delete(ticket);
    try {
      await receiveBytes(request);
      response.writeHead(204).end();
    } catch (error) {
      response.writeHead(500, { "Content-Type": "application/json" }).end(JSON.stringify(failure(error)));
    }
  }
}

function refuse(response: ServerResponse): void {
  response.writeHead(403, { "Content-Type": "text/plain" }).end("Forbidden");
}
