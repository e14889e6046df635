import { expect, test } from "vitest";
import { withEnding } from "./ending";

test.each([
  ["phim", "PK\x03\x04…", "phim.kivrel"],
  ["phim", "\0\0\0\x20ftypisom", "phim.mp4"],
  ["phim.mp4", "PK\x03\x04…", "phim.mp4"],
  ["ghi chú", "Chào", "ghi chú"],
])("a file named %j that begins with %j is imported as %j", async (name, text, expected) => {
  expect((await withEnding(new File([text], name))).name).toBe(expected);
});
