/*
 * Checks that writes which overlap, leave a gap or go back still give the right bytes.
 */
import { expect, it } from "vitest";
import { GrowingFile } from "./growing-file";

it("holds what was written last at every place, whatever the order", async () => {
  const file = new GrowingFile();
  const writer = file.stream.getWriter();
  const write = (position: number, text: string) =>
    writer.write({ type: "write", position, data: new TextEncoder().encode(text) });
  await write(0, "....film");
  // Replaces bytes 6 and 7 and appends the other nine, so the size becomes 17.
  await write(6, "LM and more");
  await write(19, "end");
  await write(0, "size");
  const film = file.finish("video/mp4");
  expect([await film.text(), film.type]).toEqual(["sizefiLM and more\0\0end", "video/mp4"]);
});
