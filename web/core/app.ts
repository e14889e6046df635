import { version } from "../../package.json";
import type { LayerTypeDef, PluginDef, ToolDef } from "./defs";
import { EventBus, type ProjectChange } from "./events";
import { Formats } from "./formats";
import type { AppObject } from "./object";
import { reasonOf } from "./reasons";
import type { Layer } from "./records";
import { handleRegistrations, registration } from "./register";
import { type Registries, reg } from "./registry";
import { type AppState, state } from "./state";

/**
 * The modules that are members of the application object `App`. A module adds itself with `declare module
 * "…/core/app" { interface Namespaces { Project: ProjectApi } }` and sets `App.Project`. Folders are layered: a lower
 * folder can't import from a higher one, and calls the modules there through `App`.
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Namespaces {}

/** The core of the application object: registries, state, event bus, commands and start-up. */
export interface Kernel extends ReturnType<typeof registration> {
  version: string;
  title: string;
  /**
   * True once the program has started. Features that are registered later are added to the running interface at once.
   */
  ready: boolean;
  Formats: typeof Formats;
  reg: Registries;
  state: AppState;
  /** Which clipboard was filled last: "pixels", "keys", "layers" or "path". */
  clipKind?: string;
  on: EventBus["on"];
  off: EventBus["off"];
  once: EventBus["once"];
  emit: EventBus["emit"];
  /** The file types that file pickers offer for import, as the value of an `accept` attribute. */
  importAccept(): string;
  runCommand(id: string, args?: unknown): unknown;
  setTool(id: string): void;
  getTool(): ToolDef | undefined;
  /** Returns the layer with this id in the open composition. */
  getLayer(id: string | null | undefined): Layer | null;
  /** Returns the layer with this id in any composition. The open composition is searched first. */
  findLayer(id: string | null | undefined): Layer | null;
  getSelectedLayers(): Layer[];
  getSelectedLayer(): Layer | null;
  setSelection(ids?: readonly string[]): void;
  /**
   * Runs `work`, which may select layers, and then selects the same layers as before. Sends `selection:changed` only if
   * `work` has removed some of these layers. If it has replaced all of them, the selection made by `work` stays.
   */
  keepSelection<T>(work: () => T): T;
  layerType(layer: Layer): LayerTypeDef | undefined;
  layerMedia(layer: Layer): HTMLVideoElement | HTMLAudioElement | null;
  markDirty(value?: unknown): void;
  /**
   * The only way to make an undoable edit. Runs `fn` as one undo step, emits `project:changed` and returns the result
   * of `fn`. If `fn` throws, the document is restored.
   */
  edit<T>(label: string, fn: () => T, options?: EditOptions): T;
  init(): void;
  _need(def: { id?: string } | null | undefined, what: string): void;
  _initPlugin(def: PluginDef): void;
}

declare module "./object" {
  interface AppObject extends Kernel, Namespaces {}
}

export type { AppObject };

export interface EditOptions {
  /**
   * Edits with the same key that follow each other quickly become one undo step. While the user drags, for example a
   * number, the steps of the drag are a single edit, which ends with the drag.
   */
  coalesce?: string;
  /**
   * Set this for an edit that calls `edit` many times inside. The inner calls then take no undo snapshots, which
   * makes them much faster. If an inner call throws an error, the whole edit must fail: do not catch the error
   * inside.
   */
  whole?: boolean;
  /**
   * Tells listeners of the event `project:changed` what this edit has changed. Default: `{ structure: true }`, which
   * means that layers may have been added or removed.
   */
  change?: ProjectChange;
}

const bus = new EventBus();
const MERGED_LINE_TOOL = "Đường thẳng đã gộp vào Cọ vẽ: giữ Ctrl khi vẽ (Ctrl+Shift: khóa góc 15°)";

/**
 * Last known index of each layer in its composition, by layer id. The index is usually still right, which saves a
 * search.
 */
const lastIndexById = new Map<string, number>();

/** True while `keepSelection` runs. Layers that are only selected for a moment cause no events. */
let keepsSelection = false;

/** Returns the layer with this id in the list of a composition. */
export function layerIn(layers: readonly Layer[], id: string): Layer | null {
  const guess = layers[lastIndexById.get(id) ?? 0];
  if (guess?.id === id) return guess;
  const found = layers.find((layer) => layer.id === id);
  if (!found) return null;
  for (const [i, layer] of layers.entries()) lastIndexById.set(layer.id, i);
  return found;
}

const kernel: Kernel = {
  version,
  title: "Kivrel",
  ready: false,
  Formats,
  reg,
  state,

  on: bus.on,
  off: bus.off,
  once: bus.once,
  emit: bus.emit,

  ...registration(() => App),

  _need(def: { id?: string } | null | undefined, what: string): void {
    if (!def?.id) throw new Error(`${what}: thiếu thuộc tính "id"`);
  },

  importAccept(): string {
    const own = reg.fileHandlers.registered().map((handler) => handler.accept);
    return ["video/*", "image/*", "audio/*", ".mkv", ".mov", ...own].filter(Boolean).join(",");
  },

  runCommand(id: string, args?: unknown): unknown {
    const command = reg.commands.get(id);
    if (!command) {
      console.warn("Không có lệnh", id);
      return undefined;
    }
    try {
      if (!command.explains && command.enabled?.() === false) return undefined;
      return command.run(args);
    } catch (error) {
      console.error(`[Lệnh ${id}]`, error);
      App.UI?.toast(`Lỗi: ${reasonOf(error)}`, "error");
      return undefined;
    }
  },

  setTool(id: string): void {
    const asked = reg.tools.get(id);
    if (!asked) return;
    const target = asked.redirect ? reg.tools.get(asked.redirect) : undefined;
    if (target && asked.redirectNote !== false) App.UI?.toast(MERGED_LINE_TOOL);
    const tool = target ?? asked;
    App.emit("drag:interrupt", { tool: tool.id });
    App.getTool()?.onDeactivate?.();
    state.tool = tool.id;
    tool.onActivate?.();
    App.emit("tool:changed", { id: tool.id });
  },

  getTool(): ToolDef | undefined {
    return reg.tools.get(state.tool);
  },

  getLayer(id: string | null | undefined): Layer | null {
    return id ? layerIn(App.project.layers, id) : null;
  },

  findLayer(id: string | null | undefined): Layer | null {
    const here = App.getLayer(id);
    if (here || !id) return here;
    for (const { layers } of App.project.comps.values()) {
      const found = layers.find((layer) => layer.id === id);
      if (found) return found;
    }
    return null;
  },

  getSelectedLayers(): Layer[] {
    // Usually only one layer is selected. Looking it up is much faster than going through all layers.
    if (state.selection.length < 2) {
      const only = App.getLayer(state.selection[0]);
      return only ? [only] : [];
    }
    const selected = new Set(state.selection);
    const found = new Map<string, Layer>();
    for (const layer of App.project.layers) if (selected.has(layer.id)) found.set(layer.id, layer);
    return state.selection.map((id) => found.get(id)).filter((layer) => layer !== undefined);
  },

  getSelectedLayer(): Layer | null {
    return App.getSelectedLayers()[0] ?? null;
  },

  setSelection(ids: readonly string[] = []): void {
    const same = ids.length === state.selection.length && ids.every((id, i) => id === state.selection[i]);
    if (same) return;
    state.selection = [...ids];
    if (!keepsSelection) App.emit("selection:changed", { ids: state.selection });
  },

  keepSelection<T>(work: () => T): T {
    const { selection } = state;
    const wasKept = keepsSelection;
    keepsSelection = true;
    try {
      return work();
    } finally {
      keepsSelection = wasKept;
      const existing = (ids: readonly string[]) => ids.filter((id) => App.getLayer(id));
      const kept = existing(selection);
      const next = kept.length || !selection.length ? kept : existing(state.selection);
      state.selection = selection;
      App.setSelection(next);
    }
  },

  layerType(layer: Layer) {
    return reg.layerTypes.get(layer.type);
  },

  layerMedia(layer: Layer): HTMLVideoElement | HTMLAudioElement | null {
    return App.layerType(layer)?.mediaEl?.(layer) ?? null;
  },

  markDirty(value?: unknown): void {
    state.dirty = value !== false;
    if (state.dirty) state.revision++;
    App.emit("dirty:changed", { dirty: state.dirty });
  },

  edit<T>(label: string, fn: () => T, options?: EditOptions): T {
    return App.History.commit(label, fn, options);
  },

  _initPlugin(def: PluginDef): void {
    try {
      def.init?.(App);
      def._loaded = true;
    } catch (error) {
      def._error = error;
      console.error(`[Plugin ${def.id}] lỗi khi khởi tạo:`, error);
    }
  },

  init(): void {
    App.Project.newProject();
    App.UI.build();
    App.Keyboard.init();
    App.Engine.start();
    App.ready = true;
    // Plugins that register while this loop runs are initialised by `registerPlugin`.
    for (const plugin of reg.plugins.registered()) App._initPlugin(plugin);
    App.setTool("select");
    App.emit("app:ready");
    App.emit("project:changed", { reset: true });
  },
};

/**
 * The application object. Always call its functions as `App.name(…)`, and keep no copies of them. If a plugin
 * replaces a function, the whole program then uses the new one.
 */
export const App = kernel as AppObject;

handleRegistrations(() => App);
