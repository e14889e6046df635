import { expect, test } from "vitest";
import "./index";
import { loadInTurn, loadNow } from "./loading";

const film = () => document.createElement("video");

test("films open in turn, a needed one at once, one that was given back never", async () => {
  const [first, needed, gone] = [film(), film(), film()];
  for (const [i, one] of [first, needed, gone].entries()) loadInTurn(one, `data:video/mp4;base64,${i}`);
  expect([first, needed, gone].map(({ src }) => src)).toEqual(["", "", ""]);
  loadNow(needed);
  expect(needed.src).toContain("base64,1");
  gone.removeAttribute("data-src");
  await expect.poll(() => first.src).toContain("base64,0");
  const last = film();
  loadInTurn(last, "data:video/mp4;base64,3");
  await expect.poll(() => last.src).toContain("base64,3");
  expect(gone.src).toBe("");
});
