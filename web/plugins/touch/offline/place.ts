/**
 * Brings the user back to where they were before the page was reloaded for another version of the program: the same
 * composition, time, selection, tool and view. The next save writes to the same file as before.
 */
import { App } from "../../../core/app";
import type { AppState } from "../../../core/state";
import { Engine } from "../../../engine/playback/api";
import { Inplace } from "../../../model/inplace/api";
import { Project } from "../../../model/project/api";
import { Viewer } from "../../../panels/viewer/api";
import { Projects } from "../../../projects/store/api";
import { fileBeforeReload, returnToFile } from "../../../projects/store/last-file";
import { startSteps } from "../../../shell/start";
import { Brush, type BrushKind } from "../../../tools/brush/api";

/**
 * Before the page reloads to start another version of the program, it stores under this key what the user was working
 * on. The other version reads the entry and continues there. The entry is in `sessionStorage`, which belongs to one
 * tab and survives a reload.
 */
const KEY = "svl-place";
const BRUSHES: BrushKind[] = ["brush", "eraser"];

const brush = (kind: BrushKind) => ({ params: Brush.get(kind), preset: Brush.activeId[kind] });

function currentPlace() {
  const { tool, toolOpts, fg, bg, time, selection } = App.state;
  const inner = Inplace.active() ? Inplace.st : null;
  return {
    projectId: Projects.current,
    file: fileBeforeReload(),
    home: Projects.homeOpen(),
    compId: Inplace.dispComp().id,
    path: App.project.nav,
    /** The layers in which the edited composition is nested, if the viewer shows the composition around them. */
    chain: inner?.chain ?? null,
    hostTime: Inplace.hostTime(),
    time,
    selection,
    tool,
    toolOpts,
    colours: { fg, bg } satisfies Partial<AppState>,
    brushes: { brush: brush("brush"), eraser: brush("eraser") },
    views: Viewer.exportViews(),
    timelineZoom: App.Timeline?.getPps(),
  };
}

type Place = ReturnType<typeof currentPlace>;

/** Stores the present composition, time, view and tool. Call this right before the page is reloaded. */
export function keepPlace(): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(currentPlace()));
  } catch (error) {
    console.warn("[PWA]", error);
  }
}

function takeStoredPlace(): Place | null {
  const text = sessionStorage.getItem(KEY);
  sessionStorage.removeItem(KEY);
  return text ? JSON.parse(text) : null;
}

function restoreComposition(place: Place): void {
  const { compId, path, chain, hostTime, time, selection } = place;
  Viewer.resetViews(place.views);
  Project.openComp(compId, { path, time: hostTime });
  if (chain && Inplace.enter(compId, chain)) Engine.seek(time);
  App.setSelection(selection.filter((id) => App.getLayer(id)));
  // The timeline adapts its zoom to the opened project when it is drawn, so its former zoom is set afterwards.
  requestAnimationFrame(() => setTimeout(zoomTimeline, 0, place));
}

function zoomTimeline({ timelineZoom, time }: Place): void {
  const { Timeline } = App;
  if (timelineZoom) Timeline?.setPps(timelineZoom, Timeline.timeToClientX(time));
}

function restoreTools({ tool, toolOpts, colours, brushes }: Place): void {
  Object.assign(App.state, colours);
  App.emit("color:changed", {});
  for (const kind of BRUSHES) Brush.apply(kind, brushes[kind].params, brushes[kind].preset);
  Object.assign(App.state.toolOpts, toolOpts);
  App.setTool(tool);
}

startSteps.add({
  id: "place",
  // This runs after the project library (order 10) has opened the last project again.
  order: 11,
  async run() {
    // What the user was working on before the page was reloaded, such as the composition and the tool.
    const place = takeStoredPlace();
    if (!place) return;
    restoreTools(place);
    if (place.projectId && place.projectId === Projects.current) {
      restoreComposition(place);
      await returnToFile(place.file);
    }
    if (place.home) await Projects.showHome();
  },
});
