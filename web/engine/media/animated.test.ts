/*
 * Builds the first bytes of picture files by hand and checks what `mayBeAnimated` concludes from
 * them.
 */
import { expect, test } from "vitest";
import { mayBeAnimated } from "./animated";

const PNG = "\x89PNG\r\n\x1a\n";
const WEBP = "RIFF\0\0\0\0WEBP";

// In the still AVIF, "avis" begins at byte 24, just behind the `ftyp` box of 0x18 bytes, so it
// doesn't count.
test.each([
  ["a still PNG", `${PNG}\0\0\0\rIHDR...IDAT...acTL`, false],
  ["an animated PNG", `${PNG}\0\0\0\rIHDR...acTL...IDAT`, true],
  ["a PNG with more notes than are read", PNG.padEnd(70_000, "-"), true],
  ["a simple WebP", `${WEBP}VP8 \0\0\0\0\x02`, false],
  ["a transparent WebP", `${WEBP}VP8X\0\0\0\0\x10`, false],
  ["an animated WebP", `${WEBP}VP8X\0\0\0\0\x12`, true],
  ["a still AVIF", "\0\0\0\x18ftypavif\0\0\0\0mif1miafavis", false],
  ["an AVIF sequence", "\0\0\0\x18ftypavis\0\0\0\0msf1miaf", true],
  ["a GIF", "GIF89a", true],
])("%s: may it be animated?", async (_, head, result) => {
  // One byte per character; UTF-8 would turn "\x89" into two and shift "PNG".
  const file = new Blob([Uint8Array.from(head, (letter) => letter.charCodeAt(0))]);
  expect(await mayBeAnimated(file)).toBe(result);
});
