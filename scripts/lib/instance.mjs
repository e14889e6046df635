/** Finds the running desktop program. Both the program itself and `npm start` use these functions. */
import { createHash } from "node:crypto";
import { connect } from "node:net";
import { homedir } from "node:os";
import { join, relative } from "node:path";

/** Returns the path of the program's data folder for this user. */
export function dataFolder() {
  const { env, platform } = process;
  const home = homedir();
  // Uses the local application data folder. Companies often copy the roaming one to a server at each logoff, which
  // would be slow with large projects.
  if (platform === "win32") return join(env.LOCALAPPDATA ?? join(home, "AppData", "Local"), "Kivrel");
  if (platform === "darwin") return join(home, "Library", "Application Support", "Kivrel");
  return join(env.XDG_CONFIG_HOME || join(home, ".config"), "Kivrel");
}

/**
 * Returns the address of the socket on which the running instance listens. On Linux and macOS it is the shorter of
 * the absolute and the relative path, because the system limits the length of socket paths.
 */
export function instanceAddress(folder) {
  if (process.platform === "win32")
    return `\\\\.\\pipe\\kivrel-${createHash("sha1").update(folder).digest("hex")}`;
  const full = join(folder, "instance.sock");
  const near = relative(process.cwd(), full);
  return near.length < full.length ? near : full;
}

/** Sends the files to the running instance, which opens them and comes to the front. */
export function sendFiles(address, files) {
  return new Promise((done) => {
    const socket = connect(address);
    let answer = "nobody";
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
