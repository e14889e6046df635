import { rmSync } from "node:fs";
import { createServer, type Server } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { acquireLock } from "../../scripts/lib/alone.mjs";
import { instanceAddress, sendFiles } from "../../scripts/lib/instance.mjs";

const MAX_ATTEMPTS = 200;

/**
 * Receives the files that another start of the program passes on. Returns false if this instance is closing and can't
 * open them.
 */
export type FilesReceiver = (files: string[]) => boolean;

/** Maximum length of a message in characters, which is more than any command line can hold. */
const MAX_MESSAGE_LENGTH = 4 << 20;

/**
 * Returns the files of a received message, or null if the message is malformed. Any program on the machine can
 * connect to the socket.
 */
function filesIn(text: string): string[] | null {
  try {
    const files: unknown = JSON.parse(text);
    return Array.isArray(files) && files.every((file) => typeof file === "string") ? files : null;
  } catch {
    return null;
  }
}

function listen(path: string, openFiles: FilesReceiver): Promise<Server | null> {
  const server = createServer((socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    socket.on("data", (chunk) => {
      text += chunk;
      if (text.length > MAX_MESSAGE_LENGTH) socket.destroy();
      if (!text.endsWith("\n")) return;
      const files = filesIn(text);
      if (files && openFiles(files)) socket.end("ok");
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

/**
 * Makes this process the only running instance of the program for the data folder. `openFiles` is called when the
 * program is started again and passes its files on to this instance.
 *
 * Returns null if another instance is running already. `files` have then been passed on to that instance.
 */
export async function becomeOnlyInstance(
  folder: string,
  files: readonly string[],
  openFiles: FilesReceiver,
): Promise<Server | null> {
  const path = instanceAddress(folder);
  const lock = join(folder, "instance.lock");
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const answer = await sendFiles(path, files);
    if (answer === "taken") return null;
    // Only one start at a time may remove the socket of a crashed instance.
    if (answer === "nobody" && acquireLock(lock)) {
      try {
        // Another process may have become the running instance between the first call of `sendFiles` and the creation
        // of the lock file.
        const second = await sendFiles(path, files);
        if (second === "taken") return null;
        if (second === "nobody") {
          if (process.platform !== "win32") rmSync(path, { force: true });
          const server = await listen(path, openFiles);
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
