/*
 * Checks how a file's name and type decide its kind, and how name and kind give a type.
 */
import { expect, test } from "vitest";
import { kinds } from "./kinds";

// A known extension outweighs the type: clip.mp4 is video despite audio/mp4.
test.each([
  ["clip.mp4", "audio/mp4", "video"],
  ["song.OGG", "", "audio"],
  ["phim.x", "video/x-own", "video"],
  ["ảnh.SVG", "", "image"],
  ["notes.txt", "text/plain", undefined],
  ["mp4", "", undefined],
])("the kind of %s with type %o is %s", (name, type, kind) => {
  expect(kinds.kindOf({ name, type })).toBe(kind);
});

// The extension "constructor" must not find an inherited object property.
test.each([
  ["clip.MKV", "video", "video/x-matroska"],
  ["x.mov", "video", "video/quicktime"],
  ["không đuôi", "audio", "audio/mpeg"],
  ["a.constructor", "image", ""],
] as const)("the type of %s as %s is %o", (name, kind, type) => {
  expect(kinds.mimeOf(name, kind)).toBe(type);
});
