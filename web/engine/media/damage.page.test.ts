import { expect, test } from "vitest";
import { areReadable } from "./damage";

/** Returns a file that can't be read any more, because it was changed on the disk. */
async function changedFile(): Promise<File> {
  const folder = await navigator.storage.getDirectory();
  const handle = await folder.getFileHandle("phim.mp4", { create: true });
  const write = async (text: string) => {
    const stream = await handle.createWritable();
    await stream.write(text);
    await stream.close();
  };
  await write("trước");
  const file = await handle.getFile();
  await write("sau đó dài hơn");
  return file;
}

test.each([1, 600])("files that can't be read are found among %d others", async (count) => {
  const readable = Array.from({ length: count }, (_, i) => new File([`${i}`], "a.png"));
  const answers = await areReadable([undefined, ...readable, await changedFile(), new File([], "rỗng.txt")]);
  expect(answers).toEqual([false, ...readable.map(() => true), false, true]);
});
