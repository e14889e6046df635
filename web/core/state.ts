/** The state of the interface. It isn't saved with the project. Modules add fields by declaration merging. */
export interface AppState {
  /** Position of the playhead in the open composition, in seconds. */
  time: number;
  playing: boolean;
  /** Ids of the selected layers, in the order in which they were selected. */
  selection: string[];
  /** Ids of the selected keyframes. Call `pickKeys` of `shell/commands/targets` to select others. */
  readonly selectedKeys: readonly string[];
  /**
   * The selected motion block (ready-made movement on the timeline), and the id of the layer in whose row the user
   * selected the block (`lid`).
   */
  selBlock: { id: string; lid: string | null } | null;
  tool: string;
  /** Values of the tool options by option key. All tools share them. */
  toolOpts: Record<string, unknown>;
  /** Foreground and background colour of the drawing tools. */
  fg: string;
  bg: string;
  palette: string[];
  dirty: boolean;
  /**
   * Increases with every change of the project. Saving remembers the number, to find out later whether the project
   * has changed.
   */
  revision: number;
  /** Whether changing an animatable value sets a keyframe at the playhead. */
  autoKey?: boolean;
  /** The property whose lane is selected in the timeline. */
  selectedProp?: { layerId: string; prop: string } | null;
  /** What is being dragged out of the project panel: a media id, or "comp:" followed by a composition id. */
  dragMedia?: string | null;
  /** Whether an export started from the export dialog is running. */
  exportingUI?: boolean;
  /** Whether the viewer keeps showing its composition while another one is opened. */
  viewerLock?: boolean;
  /** Whether clicks on other layers in the viewer leave the selection unchanged. */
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
