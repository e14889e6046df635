import { PassThrough, Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { expect, it } from "vitest";
import { FilesInParts } from "./files-in-parts";

const part = (isFirst: boolean, isLast = false) => ({ files: [{ name: "a", size: 4 }], isFirst, isLast });
const send = (content: string) => Readable.from([Buffer.from(content)]);

it("joins the parts, and begins anew when the page does", async () => {
  const files = new FilesInParts();
  const stored: string[] = [];
  const store = async (all: Readable) => void stored.push(await text(all));
  await files.add(part(true), send("cũ"), store);
  await files.add(part(true), send("ph"), store);
  await files.add(part(false, true), send("im"), store);
  expect(stored).toEqual(["phim"]);
  await expect(files.add(part(false), send("im"), store)).rejects.toThrow("Thiếu phần đầu");
});

it("tells the page why files can't be stored, also while a part is on its way", async () => {
  const files = new FilesInParts();
  const store = (all: Readable) =>
    new Promise<void>((_, fail) => all.once("data", () => fail(new Error("đầy")))).finally(() => all.pause());
  const endless = Readable.from(
    (function* () {
      for (;;) yield Buffer.alloc(65_536);
    })(),
  );
  await expect(files.add(part(true), endless, store)).rejects.toThrow("đầy");
});

it.each(["gives up", "goes away in the middle of a part"])(
  "ends the writing when the page %s",
  async (how) => {
    const files = new FilesInParts();
    let ended = false;
    const store = (all: Readable) =>
      text(all).then(
        () => {},
        () => {
          ended = true;
        },
      );
    const sent = new PassThrough();
    const added = files.add(part(true), sent, store);
    sent.write("ph");
    if (how === "gives up") sent.end();
    else sent.destroy(new Error("cut"));
    if (how === "gives up") await added;
    else await expect(added).rejects.toThrow("cut");
    await files.cancel();
    expect(ended).toBe(true);
  },
);
