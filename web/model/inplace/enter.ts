import { App } from "../../core/app";
import { util } from "../../core/util";
import { momentOf } from "../moment";
import { Project } from "../project/api";
import { ceilToFrame, floorToFrame } from "../project/timing";
import { timeInside } from "../project/within";
import { Inplace, type InplaceApi, type InplaceLink } from "./api";
import { layersOf } from "./chain";

/** Times of the playhead in the outer and in the nested composition when the user began to edit the nested one. */
let timesAtStart = { host: 0, child: 0 };

/**
 * Returns the playhead's time in the outer composition, which the viewer shows while the user edits a nested one. If
 * the playhead hasn't moved since the nested composition was opened, returns the time stored at that moment, because
 * converting the time back could result in another frame.
 */
const timeOutside = (): number =>
  Inplace.active() && App.state.time === timesAtStart.child ? timesAtStart.host : Inplace.hostTime();

/** Opens a composition at a given time. Layers that it doesn't contain are deselected. */
function openAt(compId: string, time: number, selection: readonly string[]): void {
  Project._activate(compId);
  const { state, project } = App;
  const { duration, fps } = project.comp;
  // Round to a frame of this composition. Keyframes set between two frames would take effect late.
  state.time = floorToFrame(util.clamp(time, 0, Math.max(0, duration - util.timeOfFrame(1, fps))), fps);
  state.selection = selection.filter((id) => App.getLayer(id));
}

/**
 * Converts a time in the outer composition to a time in the nested one. If one of the layers in `links`, which lead to
 * the nested composition, isn't visible at this time, the nearest time at which it is visible is used.
 */
const shownTimeInside = (links: readonly InplaceLink[], time: number): number =>
  links.reduce(
    (t, { layer, compId }) =>
      timeInside(
        [layer],
        Project.withComp(compId, () => momentOf(layer, t)),
      ),
    time,
  );

/**
 * Opens a nested composition for editing, if it still exists. `chain` contains the ids of the layers in which it is
 * nested, beginning with a layer of the composition `hostId`. `timeIn` returns the playhead's time in the nested
 * composition.
 */
function editNested(
  hostId: string,
  chain: readonly string[],
  timeIn: (links: readonly InplaceLink[]) => number,
  selection: readonly string[],
): void {
  const resolved = Inplace.resolve(hostId, chain);
  if (!resolved) return;
  openAt(resolved.childId, timeIn(resolved.links), selection);
  Inplace.st = { hostId, chain: [...chain], childId: resolved.childId };
}

/**
 * Part of `Inplace`: lets the user edit a nested composition while the viewer goes on showing the outer one
 * (`hostId`). `chain` contains the ids of the layers in which the composition is nested, the outermost first. `st`
 * describes what is being edited; null if no nested composition is.
 */
export const entering = {
  enter(hostId, chain) {
    const { st } = Inplace;
    if (Inplace.active() && st?.hostId === hostId && Inplace.ctxKey() === chain.join()) return true;
    if (Inplace.dispComp().id !== hostId || !Inplace.resolve(hostId, chain)) return false;
    if (App.Engine.playing) App.Engine.pause();
    App.emit("drag:interrupt");
    const { selection } = App.state;
    const time = timeOutside();
    Inplace.exit(true);
    editNested(hostId, chain, (links) => shownTimeInside(links, time), selection);
    timesAtStart = { host: time, child: App.state.time };
    Inplace._emit();
    return true;
  },

  exit(silent = false) {
    const { st } = Inplace;
    if (!st || st.temp) return false;
    App.emit("drag:interrupt");
    // Set the playhead to a frame of the outer composition. Round up, because an earlier frame could show another
    // picture of the nested composition.
    const time = ceilToFrame(timeOutside(), Inplace.dispComp().fps);
    Inplace.st = null;
    openAt(st.hostId, time, App.state.selection);
    // Clear the cached transform between the nested composition and the outer one. `_emit` does this too, and also
    // tells the rest of the program about the change.
    if (silent) Inplace.bump();
    else Inplace._emit();
    return true;
  },

  _through(selection, replace) {
    const st = Inplace.active() ? Inplace.st : null;
    if (!st) return replace();
    const time = Inplace.hostTime();
    Inplace.st = null;
    Project._activate(st.hostId);
    App.state.time = time;
    Inplace.bump();
    const result = replace();
    const timeIn = (links: readonly InplaceLink[]) => timeInside(layersOf(links), time);
    if (App.project.openId === st.hostId) editNested(st.hostId, st.chain, timeIn, selection);
    Inplace._emit();
    return result;
  },

  _emit() {
    const { state } = App;
    Inplace.bump();
    App.emit("inplace:changed", { on: Inplace.active(), st: Inplace.st });
    App.emit("selection:changed", { ids: [...state.selection] });
    App.emit("time:changed", { t: state.time, playing: false, isKept: true });
    App.Engine.syncMedia(false);
    App.Renderer.request();
    App.Viewer?.drawOverlay();
  },
} satisfies Partial<InplaceApi>;
