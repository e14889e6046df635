/*
 * Times the copying of a composition whose ten drawings each have a canvas with pixels. The
 * preparation replaces the project, so copies from earlier runs are gone.
 */
import { App } from "../web/core/app";
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/layers";
import { penOf } from "../web/core/bitmap";
import type { Bench } from "./bench";

const { Project } = App;

/** Opens a composition of ten full-HD drawings. */
function drawings(): void {
  const comp = { ...Project.defaultComp(), id: "C1" };
  App.project.replace([{ comp, layers: [] }], "C1");
  for (let i = 0; i < 10; i++) {
    const pen = penOf(Project.addLayer("drawing", { select: false }).rt.canvas!);
    // The factor `i + 3` gives each drawing its own pattern: at x = 40 the first has y = 120, the
    // second 160.
    for (let x = 0; x < 1900; x += 40) pen.fillRect(x, (x * (i + 3)) % 1000, 30, 60);
  }
}

const benches: Bench[] = [
  {
    name: "copy of a composition with ten full-HD drawings",
    goal: 1000,
    prepare: drawings,
    run: () => Project.cloneComp("C1"),
  },
];

export default benches;
