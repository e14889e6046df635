import { App } from "../web/core/app";
import "../web/core/util";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/projects/file";
import { penOf } from "../web/core/bitmap";
import type { Layer } from "../web/core/records";
import type { Bench } from "./bench";

const { Project } = App;
const DRAWINGS = 60;
const CUTS = 10;

/** Opens a cartoon with a new drawing in each frame, as a scene that is cut `cuts` times and edited before each cut. */
const cartoon = (cuts: number) => () => {
  Project.newProject();
  Project.setComp({ width: 480, height: 270, fps: 24, duration: DRAWINGS / 24 });
  for (let i = 0; i < DRAWINGS; i++) {
    const layer = Project.addLayer("drawing", { select: false });
    Object.assign(layer, { start: i / 24, dur: 1 / 24 });
    penOf(layer.rt.canvas!).fillRect(i, i, 30, 60);
  }
  let part: Layer = Project.precompose([...App.project.layers])!;
  for (let i = 1; i <= cuts; i++) {
    App.edit("Tên", () => void (Project.getCompData(part.data.compId)!.layers.at(-1)!.name = `${i}`));
    part = App.edit("Chia", () => Project.split(part, (i * DRAWINGS) / (CUTS + 1) / 24))!;
  }
};

const edit = () => App.edit("Đổi", () => void App.project.layers[0]!.pos[0]++);

const save = () => App.ProjectFile.buildPackage();

/**
 * Opens the cartoon and saves it once. The drawings are then encoded already, so only the rest of a save is measured.
 */
const saved = (cuts: number) => async () => {
  cartoon(cuts)();
  await save();
};

const benches: Bench[] = [
  { name: `one edit, a scene of ${DRAWINGS} drawings`, prepare: cartoon(0), run: edit },
  { name: `the same after ${CUTS} cuts`, goal: 16, prepare: cartoon(CUTS), run: edit },
  { name: `a save, a scene of ${DRAWINGS} drawings`, prepare: saved(0), run: save },
  { name: `the same after ${CUTS} cuts`, goal: 50, prepare: saved(CUTS), run: save },
];

export default benches;
