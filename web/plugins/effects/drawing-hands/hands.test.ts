/*
 * Checks the built-in hand pictures through the shared `WBHands` object: their shape counts, the
 * pen's position and the SVG markup. Importing `./index` is needed for its side effect, which
 * fills the otherwise empty object.
 */
import { expect, test } from "vitest";
import { WBHands } from "../drawing-hands-api";
import "./index";

test("each hand has its pieces; one of an earlier version is another one now", () => {
  // 35 shapes are common to all pictures. The first adds a grip, clip, lead and button, the third
  // only a lead.
  expect(WBHands.list.map(({ id }) => WBHands.get(id)?.length)).toEqual([39, 35, 36, undefined]);
  expect(WBHands.get("hoat-hinh")).toBe(WBHands.get("but-chi"));
  expect(WBHands.svg("hoat-hinh")).toContain('fill="url(#wbg-but-chi-0)"');
});

test("the pen writes exactly at its tip and rises to the right", () => {
  const [point] = WBHands.get("but-bi")!.filter(({ fill }) => fill === "#222");
  expect(point!.d).toMatch(/^M0,0L/);
  const shine = WBHands.get("but-bi")!.find(({ stroke }) => stroke === "rgba(255,255,255,0.55)");
  // The line starts 38 along and -4.2 across, so x = 0.8 * 38 - 0.6 * 4.2 = 27.88, rounded to
  // 27.9.
  expect(shine).toEqual({
    ...{ d: "M27.9,-26.2L183.1,-142.6", fill: null, stroke: "rgba(255,255,255,0.55)", lw: 2, op: 1 },
  });
});

test("the picture of a hand is well-formed and has the size asked for", () => {
  const svg = WBHands.svg("but-bi", 34);
  expect(svg).toMatch(/^<svg xmlns="http:\/\/www.w3.org\/2000\/svg" viewBox="-10 -160 330 330" width="34"/);
  expect(WBHands.svg("but-bi")).not.toMatch(/^<svg[^>]* width/);
  const names = [...svg.matchAll(/id="(wbg-[^"]+)"/g)].map(([, name]) => name);
  expect([...svg.matchAll(/url\(#([^)]+)\)/g)].map(([, name]) => name)).toEqual(names);
  expect([WBHands.svg("khong"), WBHands.svg("custom"), WBHands.has("toString")]).toEqual(["", "", false]);
});
