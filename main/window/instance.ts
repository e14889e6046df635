import { createHash } from "node:crypto";
import { closeSync, openSync, rmSync, statSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join, relative } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** A guard older than this was left by a start that died. */
const GUARD_LIMIT = 5000;
const TRIES = 200;

/** Where the running instance listens. System limits on the length of socket paths are met by the shorter form. */
function address(folder: string): string {
  if (process.platform === "win32")
    return `\\\\.\\pipe\\kivrel-${createHash("sha1").update(folder).digest("hex")}`;
  const full = join(folder, "instance.sock");
  const near = relative(process.cwd(), full);
  return near.length < full.length ? near : full;
}

/** "busy": someone is there but cannot take the files now, as when it is just ending. */
type Answer = "taken" | "busy" | "nobody";

/** Hands the files to the running instance. */
function knock(path: string, files: readonly string[]): Promise<Answer> {
  return new Promise((done) => {
    const socket = connect(path);
    let answer: Answer = "nobody";
    socket.on("connect", () => {
      answer = "busy";
      socket.write(`${JSON.stringify(files)}\n`);
    });
    socket.on("data", () => {
      answer = "taken";
      socket.end();
    });
    socket.on("error", () => done(answer));
    socket.on("close", () => done(answer));
  });
}

/** Takes another start's files; false when this instance is ending. */
export type Take = (files: string[]) => boolean;

/** Longer than any command line. */
const LONGEST = 4 << 20;

/** Null for what no start of ours has sent: any program of the machine may knock here. */
function filesIn(text: string): string[] | null {
  try {
    const files: unknown = JSON.parse(text);
    return Array.isArray(files) && files.every((file) => typeof file === "string") ? files : null;
  } catch {
    return null;
  }
}

function serve(path: string, take: Take): Promise<Server | null> {
  const server = createServer((socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    socket.on("data", (chunk) => {
      text += chunk;
      if (text.length > LONGEST) socket.destroy();
      if (!text.endsWith("\n")) return;
      const files = filesIn(text);
      if (files && take(files)) socket.end("ok");
      else socket.end();
    });
  });
  return new Promise((done, fail) => {
    server.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? done(null) : fail(error),
    );
    server.listen(path, () => done(server));
  });
}

/** Only one start at a time may clear away what a dead instance has left. */
function guard(file: string): boolean {
  try {
    closeSync(openSync(file, "wx"));
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    const age = Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    // One from the future was left before the clock was set back.
    if (Math.abs(age) > GUARD_LIMIT) rmSync(file, { force: true });
    return false;
  }
}

/**
 * Makes this process the only instance for the data folder, or hands the files over to the one that is.
 * Gives null in the second case.
 */
export async function becomeOnly(
  folder: string,
  files: readonly string[],
  take: Take,
): Promise<Server | null> {
  const path = address(folder);
  const lock = join(folder, "instance.lock");
  for (let attempt = 0; attempt < TRIES; attempt++) {
    const answer = await knock(path, files);
    if (answer === "taken") return null;
    if (answer === "nobody" && guard(lock)) {
      try {
        // Another start may have taken the place between the knock and the guard.
        const second = await knock(path, files);
        if (second === "taken") return null;
        if (second === "nobody") {
          if (process.platform !== "win32") rmSync(path, { force: true });
          const server = await serve(path, take);
          if (server) return server;
        }
      } finally {
        rmSync(lock, { force: true });
      }
    }
    await pause(25);
  }
  throw new Error("Kivrel đang khởi động hoặc đang thoát. Hãy thử lại.");
}
