import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import "../test-kit";
import { defaultComp } from "../comp";
import { mapTime } from "./map-time";

App.registerLayerType({ id: "switch", hostsComp: true });

const shows = (compId: string, start: number, srcOffset = 0, type = "comp") =>
  Object.assign(App.Project.makeBase(type), { start, srcOffset, dur: 2, data: { compId } });

beforeEach(() => {
  App.Project.newProject();
  const comps = {
    main: [shows("scene", 10), shows("scene", 20, 1), shows("faces", 3, 0, "switch"), shows("main", 5)],
    scene: [shows("hand", 0.5)],
    faces: [],
    hand: [],
    alone: [],
  };
  App.project.replace(
    Object.entries(comps).map(([id, layers]) => ({ comp: { ...defaultComp(), id }, layers })),
    "main",
  );
});

test.each([
  ["the same composition, known or not", "nowhere", "nowhere", 7, 7],
  ["down through the clip that plays now", "main", "scene", 21, 2],
  ["down through the first clip where none plays", "main", "scene", 15, 5],
  ["up, whatever the clip's length", "scene", "main", 9, 19],
  ["switch layers nest as well", "main", "faces", 4, 1],
  ["two levels down", "main", "hand", 10.5, 0],
  ["across, through the parent that both have", "scene", "faces", 1, 8],
  ["not linked", "main", "alone", 1, null],
])("%s", (_, from, to, t, expected) => expect(mapTime(from, to, t)).toBe(expected));
