/*
 * Runs `becomeOnlyInstance` with real sockets and lock files in a temporary folder, which is made
 * anew for each test and removed after it. Several calls within one process play the part of
 * several starts.
 */
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { connect, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { becomeOnlyInstance } from "./instance";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kivrel-instance-"));
});

afterEach(() => rmSync(folder, { recursive: true }));

it("leaves one owner of many starts at once, over what a dead one left, and loses no file", async () => {
  writeFileSync(join(folder, "instance.sock"), "");
  const taken: string[][] = [];
  const starts = Array.from({ length: 8 }, (_, i) =>
    becomeOnlyInstance(folder, [`/${i}.kivrel`], (files) => {
      taken.push(files);
      return true;
    }),
  );
  const owners = (await Promise.all(starts)).filter((server): server is Server => server !== null);
  expect(owners).toHaveLength(1);
  // The owner's own file isn't passed to its receiver, so 8 starts hand over 8 - 1 = 7 lists.
  expect(taken).toHaveLength(7);
  owners[0]?.close();
  expect(readdirSync(folder)).not.toContain("instance.lock");
});

it("waits for an instance that is ending instead of losing the files to it", async () => {
  const ending = await becomeOnlyInstance(folder, [], () => {
    setTimeout(() => ending?.close(), 50);
    // The refused start pauses 25 ms between its attempts, and can take over once the timer has
    // closed the server after 50 ms.
    return false;
  });
  const next = await becomeOnlyInstance(folder, ["/a.kivrel"], () => true);
  expect(next).not.toBeNull();
  next?.close();
});

it("takes only lists of files, and no lock from the future for a start under way", async () => {
  writeFileSync(join(folder, "instance.lock"), "");
  // 4e9 seconds after 1970 lie in the year 2096.
  utimesSync(join(folder, "instance.lock"), 4e9, 4e9);
  const taken: string[][] = [];
  const owner = await becomeOnlyInstance(folder, [], (files) => taken.push(files) > 0);
  // Each text ends with a line break, because the receiver doesn't answer before one and the loop
  // would wait forever.
  for (const text of ["{ half\n", "null\n", "[1]\n", '{"length":1}\n']) {
    const socket = connect(owner!.address() as string);
    socket.write(text);
    await once(socket.resume(), "close");
  }
  expect(await becomeOnlyInstance(folder, ["/a.kivrel"], () => true)).toBeNull();
  expect(taken).toEqual([["/a.kivrel"]]);
  owner?.close();
});
