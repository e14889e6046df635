import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex, Readable } from "node:stream";
import { sendFile } from "../../scripts/lib/serve.mjs";
import { failure } from "./failure";

/** The editor's address. It never changes, so the page finds its stored projects again at every start. */
export const HOST = "app.kivrel.localhost";
export const ORIGIN = `http://${HOST}`;
const COOKIE = "kivrel";
/** Marks an address that is asked for the second time. */
const AGAIN = "?again";

/** A blank page in the editor's colour: the browser opens on it while the window is being prepared. */
const BLANK = `<!doctype html><meta name="color-scheme" content="dark"><title>Kivrel</title>
<style>html{background:#15171b}</style>`;

type Take = (bytes: Readable) => Promise<void>;

function sameText(a: string, b: string): boolean {
  const [first, second] = [Buffer.from(a), Buffer.from(b)];
  return first.length === second.length && timingSafeEqual(first, second);
}

/** Whoever asks may be gone before the answer, and that is no fault of ours. */
function refuseTunnel(_request: IncomingMessage, socket: Duplex): void {
  socket.on("error", () => {});
  socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
}

/**
 * The loopback server behind the window. The browser uses it as its proxy for plain web addresses, so any
 * program of the machine can reach it, and any address can be asked of it: it answers only the editor's own
 * address, and only to a browser that holds this run's secret.
 */
export class EditorServer {
  readonly secret = randomBytes(32).toString("hex");
  readonly cookie = { name: COOKIE, value: this.secret };
  port = 0;
  private readonly expected = new Map<string, Take>();
  /** The browser has asked for its first page through this server. */
  booted = false;
  /** Gives the browser this run's secret: it forgets it whenever its network process ends. */
  giveSecret: () => Promise<unknown> = async () => {};

  private readonly server = createServer((request, response) => {
    this.answer(request, response).catch((error) => {
      console.error(error);
      // What has begun cannot be taken back; cut off, it counts as failed.
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });

  constructor(private readonly folder: string) {
    // Tunnels and sockets to anywhere are no business of this server.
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

  /** A one-time address; whoever sends bytes there feeds `take`. */
  async expect(take: Take): Promise<string> {
    await this.giveSecret();
    const ticket = randomBytes(16).toString("hex");
    this.expected.set(ticket, take);
    return `/file/${ticket}`;
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url = "", method = "" } = request;
    const ours = (url.startsWith("/") || url.startsWith(`${ORIGIN}/`)) && request.headers.host === HOST;
    const path = url.replace(ORIGIN, "");
    const reads = method === "GET" || method === "HEAD";
    if (ours && path === "/boot") {
      this.booted = true;
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(BLANK);
    } else if (!ours) refuse(response);
    else if (!this.knows(request)) {
      if (!reads || path.includes("?")) return refuse(response);
      await this.giveSecret();
      response.writeHead(307, { Location: path + AGAIN }).end();
    } else if (method === "POST") await this.take(path, request, response);
    else if (reads) sendFile(this.folder, request, response);
    else refuse(response);
  }

  private knows(request: IncomingMessage): boolean {
    const cookies = (request.headers.cookie ?? "").split("; ");
    return cookies.some((cookie) => sameText(cookie, `${COOKIE}=${this.secret}`));
  }

  private async take(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const ticket = path.replace("/file/", "");
    const take = this.expected.get(ticket);
    if (!take || request.headers.origin !== ORIGIN) return refuse(response);
    this.expected.delete(ticket);
    try {
      await take(request);
      response.writeHead(204).end();
    } catch (error) {
      response.writeHead(500, { "Content-Type": "application/json" }).end(JSON.stringify(failure(error)));
    }
  }
}

function refuse(response: ServerResponse): void {
  response.writeHead(403, { "Content-Type": "text/plain" }).end("Forbidden");
}
