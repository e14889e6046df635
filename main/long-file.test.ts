import { PassThrough, Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { expect, it } from "vitest";
import { LongFile } from "./long-file";

const part = (start: number, isLast = false) => ({ name: "a", size: 6, start, isLast });
const send = (content: string) => Readable.from([Buffer.from(content)]);

it("joins the parts of a file, and begins anew when the page does", async () => {
  const file = new LongFile();
  const stored: string[] = [];
  const write = async (all: Readable) => void stored.push(await text(all));
  await file.add(part(0), send("cũ"), write);
  await file.add(part(0), send("ph"), write);
  await file.add(part(2, true), send("im"), write);
  expect(stored).toEqual(["phim"]);
});

it("tells the page why a file can't be stored, also while a part is on its way", async () => {
  const file = new LongFile();
  const write = (all: Readable) =>
    new Promise<void>((_, fail) => all.once("data", () => fail(new Error("đầy")))).finally(() => all.pause());
  const endless = Readable.from(
    (function* () {
      for (;;) yield Buffer.alloc(65_536);
    })(),
  );
  await expect(file.add(part(0), endless, write)).rejects.toThrow("đầy");
});

it("ends the writing when the page goes away in the middle of a part", async () => {
  const file = new LongFile();
  let ended: Promise<string> | undefined;
  const sent = new PassThrough();
  const added = file.add(part(0), sent, async (all) => {
    ended = text(all);
    await ended;
  });
  sent.write("ph");
  sent.destroy(new Error("cut"));
  await expect(added).rejects.toThrow("cut");
  await expect(ended).rejects.toThrow();
});
