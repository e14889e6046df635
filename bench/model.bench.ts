/*
 * Measures the data side of the editor without drawing: row rules, keyframe lookup, undo snapshots
 * and edits. Most preparations build a project of synthetic clips, and the benchmarks share
 * whichever project is open. The lookups use a separate layer that isn't in the project, so they
 * don't depend on it.
 */
import { App } from "../web/core/app";
import "../web/core/util";
import "../web/model";
import { dragNumber, holdDrag } from "../web/ui/drag";
import type { Bench } from "./bench";

const { Anim, Project, Tracks } = App;

/** Opens a project with clips of one second, ten in each row, one after the other, each with keyframes. */
function project(count: number, keys = 3): void {
  App.project.replace([{ comp: { ...Project.defaultComp(), id: "C1" }, layers: [] }], "C1");
  for (let i = 0; i < count; i++) {
    const layer = Project.makeBase("text", `Lớp ${i}`);
    layer.start = i % 10;
    layer.dur = 1;
    // Clip 23 starts at second 3 in row R3. Clips in a row touch but don't overlap.
    layer.row = `R${1 + Math.floor(i / 10)}`;
    for (let k = 0; k < keys; k++) Anim.setKey(layer, "pos", layer.start + k / keys, [k / 7, k]);
    App.project.layers.push(layer);
  }
  Tracks.normalize();
}

project(0);
const keyed = Project.makeBase("text");
for (let i = 0; i < 20; i++) Anim.setKey(keyed, "pos", i, [i, -i]);

const million = (prop: string) => () => {
  // The times run from 0 to 19.99, while the keys stand at 0 to 19, so the last stretch lies after
  // the final key.
  for (let i = 0; i < 1e6; i++) Anim.value(keyed, prop, (i % 2000) / 100);
};

function large(): void {
  // Rebuilds just when the count differs, so repeated edits go on in the same project. 300 clips
  // with 67 keys make 20,100 keyframes.
  if (App.project.layers.length !== 300) project(300, 67);
}

/**
 * Needs at least eight clips, because it changes the one at index 7.
 */
const raise = () => App.edit("Kéo số", () => App.project.layers[7]!.pos[0]++, { coalesce: "pos" });

const benches: Bench[] = [
  {
    name: "row rules, 500 healthy clips",
    goal: 5,
    prepare: () => project(500),
    run: () => Tracks.normalize(),
  },
  { name: "1,000,000 keyed values", goal: 1000, run: million("pos") },
  { name: "1,000,000 static values", goal: 1000, run: million("opacity") },
  {
    name: "undo snapshot, 300 clips with 20,000 keyframes",
    goal: 30,
    prepare: () => project(300, 67),
    run: () => Project.snapshot(),
  },
  {
    name: "one edit, 300 clips with 20,000 keyframes",
    goal: 16,
    prepare: large,
    run: raise,
  },
  {
    name: "one step of a number drag, 300 clips with 20,000 keyframes",
    goal: 8,
    prepare() {
      large();
      // A drag that is already held goes on. Otherwise the first edit happens here, so that the
      // measured run is a later step of the drag.
      if (dragNumber()) return;
      holdDrag(new PointerEvent("pointerdown"), () => {});
      raise();
    },
    run: raise,
  },
];

export default benches;
