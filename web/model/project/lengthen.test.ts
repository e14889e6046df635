import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import { clip } from "../test-kit";
import { Project } from "./api";
import { lengthen } from "./lengthen";

beforeEach(() => Project.newProject());

/** Adds a clip of a composition with two layers: a hat that lasts `hat` seconds, and a short flash in the middle. */
function shown(duration: number, hat: number) {
  const compId = Project.createComp({ duration, autoFit: false });
  Project.withComp(compId, () => [clip({ dur: hat }), clip({ start: 2, dur: 1 })]);
  const host = clip({ type: "comp", dur: 10, data: { compId } });
  App.Tracks.normalizeAll();
  return host;
}

const lengths = (host: { dur: number; data: { compId?: string } }) => {
  const { comp, layers } = Project.getCompData(host.data.compId)!;
  return [host.dur, comp.duration, ...layers.map(({ dur }) => dur)];
};

test("what lasts longer already stays as long, and what was meant to end still ends", () => {
  const host = shown(5, 10);
  lengthen(host.data.compId!, 7, { host });
  expect(lengths(host)).toEqual([10, 7, 10, 1]);
  lengthen(host.data.compId!, 12, { host });
  expect([lengths(host), App.project.comp.duration]).toEqual([[12, 12, 12, 1], 12]);
});

test("of a cut clip the last piece gets longer, with all that it shows, and the others go as far as the next", () => {
  const host = shown(10, 10);
  const later = Project.split(host, 5)!;
  expect(lengthen(host.data.compId!, 12, { host })).toBe(5);
  expect(lengths(host)).toEqual([5, 10, 5, 1]);
  later.start = 7;
  expect(lengthen(host.data.compId!, 12, { host })).toBe(7);
  expect(lengths(host)).toEqual([7, 10, 7, 1]);
  lengthen(later.data.compId!, 11, { host: later });
  expect(lengths(later)).toEqual([6, 11, 6]);
});

test("the same composition twice on one row is one after the other; on another row it is somebody else", () => {
  const host = shown(5, 5);
  host.dur = 4;
  const twin = clip({ ...host, id: "L99", start: 6, rt: {} });
  expect(lengthen(host.data.compId!, 8, { host })).toBe(6);
  twin.row = "R99";
  expect(lengthen(host.data.compId!, 8, { host })).toBe(8);
});
