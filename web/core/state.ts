/** The working state of the interface; never saved with the project. Modules add fields by declaration merging. */
export interface AppState {
  /** Playhead in seconds of the open composition. */
  time: number;
  playing: boolean;
  /** Ids of the selected layers of the open composition, in selection order. */
  selection: string[];
  selectedKeys: string[];
  selBlock: { id: string; lid: string | null } | null;
  tool: string;
  /** Tool option values by option key, shared by all tools. */
  toolOpts: Record<string, unknown>;
  fg: string;
  bg: string;
  palette: string[];
  dirty: boolean;
  /** Rises with every change of the project: who saved at one number knows by it whether more has come. */
  revision: number;
  /** Changing an animatable value keys it at the playhead. */
  autoKey?: boolean;
  /** The selected lane of the timeline. */
  selectedProp?: { layerId: string; prop: string } | null;
  /** Media id, or "comp:" and a composition id, while it is being dragged. */
  dragMedia?: string | null;
  /** An export started from the dialog runs. */
  exportingUI?: boolean;
  /** The viewer stays on the composition it shows. */
  viewerLock?: boolean;
  /** Touching another layer in the viewer does not change the selection. */
  lockSel?: boolean;
}

export const state: AppState = {
  time: 0,
  playing: false,
  selection: [],
  selectedKeys: [],
  selBlock: null,
  tool: "select",
  toolOpts: {},
  fg: "#ffffff",
  bg: "#000000",
  palette: [
    "#000000",
    "#ffffff",
    "#ff3b30",
    "#ff9500",
    "#ffcc00",
    "#34c759",
    "#00c7be",
    "#30b0ff",
    "#0a84ff",
    "#5e5ce6",
    "#bf5af2",
    "#ff2d92",
    "#a2845e",
    "#8e8e93",
    "#d7b8a0",
    "#f5d6b4",
  ],
  dirty: false,
  revision: 0,
};
