/*
 * Checks which pictures `pictureFile` encodes again and which it hands back untouched, using files
 * made on a canvas.
 */
import { expect, test } from "vitest";
import { pictureFile } from "./picture-file";

const upright = async (file: Blob) => (await pictureFile(file, "a.jpg")).blob;

/** Returns a photo of 40 × 20 pixels that is red on the left. `orientation` is written to its EXIF data. */
async function photo(orientation?: number): Promise<Blob> {
  const pen = new OffscreenCanvas(40, 20).getContext("2d")!;
  pen.fillStyle = "#0000ff";
  pen.fillRect(0, 0, 40, 20);
  pen.fillStyle = "#ff0000";
  pen.fillRect(0, 0, 20, 20);
  const plain = await pen.canvas.convertToBlob({ type: "image/jpeg" });
  if (!orientation) return plain;
  const entry = [0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, 1, 0x12, 0, 3, 0, 0, 0, 1, 0];
  const tiff = [...entry, orientation, 0, 0, 0, 0, 0, 0];
  // The length counts itself (2 bytes), the 6 bytes after it and the 26 of `tiff`, which makes 34.
  const note = [0xff, 0xe1, 0, tiff.length + 8, 0x45, 0x78, 0x69, 0x66, 0, 0, ...tiff];
  // The note goes right behind the first two bytes, where the search for the orientation begins.
  return new Blob([plain.slice(0, 2), new Uint8Array(note), plain.slice(2)], { type: "image/jpeg" });
}

test("photos that lie on their side are stored upright, others stay as they are", async () => {
  const turned = await photo(6);
  const stored = await createImageBitmap(await upright(turned));
  expect([stored.width, stored.height]).toEqual([20, 40]);
  const ctx = new OffscreenCanvas(20, 40).getContext("2d")!;
  ctx.drawImage(stored, 0, 0);
  // Red moves from the left to the top. JPEG changes colors slightly, hence a threshold.
  expect([5, 35].map((y) => ctx.getImageData(10, y, 1, 1).data[0]! > 128)).toEqual([true, false]);
  const again = await upright(turned);
  // The stored picture no longer asks for a rotation, so a second pass returns the very same
  // object.
  expect(await upright(again)).toBe(again);
  // The last file breaks off inside its note: reading past its end throws, and the photo counts as
  // upright.
  for (const file of [await photo(), await photo(1), new Blob(["RIFF"]), turned.slice(0, 20)])
    expect(await upright(file)).toBe(file);
});

test("formats that After Effects doesn't know become pictures that it does", async () => {
  const canvas = new OffscreenCanvas(3, 2);
  canvas.getContext("2d");
  const file = await canvas.convertToBlob({ type: "image/webp" });
  const { blob, name } = await pictureFile(file, "a.WEBP");
  expect([name, blob.type]).toEqual(["a.png", "image/png"]);
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="6"><rect width="8" height="6"/></svg>';
  const vector = await pictureFile(new Blob([svg], { type: "image/svg+xml" }), "c.svg");
  const { width, height } = await createImageBitmap(vector.blob);
  expect([vector.name, width, height]).toEqual(["c.png", 8, 6]);
  // What can't be decoded keeps its content and its old extension.
  const broken = new Blob(["?"]);
  expect(await pictureFile(broken, "b.webp")).toEqual({ blob: broken, name: "b.webp" });
});
