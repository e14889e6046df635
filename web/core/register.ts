/*
 * Connects the registries with the running program. `handleRegistrations` hangs callbacks on them
 * that turn new tools and creatable layer types into commands, fill in tool options and emit
 * `registry:changed`. `registration` builds functions that add a definition to its registry, and
 * some of them return the resulting entry. Both take `app` as a function and call it only when
 * something is registered or a command runs, so the application object needn't exist during the
 * setup.
 */
import type {
  CommandDef,
  DrawHook,
  DrawHookPlace,
  ExporterDef,
  FileHandlerDef,
  Given,
  LayerTypeDef,
  MenuDef,
  MenuItemDef,
  PanelDef,
  PluginDef,
  PropertySectionDef,
  StateModifier,
  StateModifierPlace,
  ToolbarWidgetDef,
  ToolDef,
} from "./defs";
import type { EventBus } from "./events";
import { DEFAULT_ORDER, type Ordered, type OrderedList } from "./ordered";
import { reg } from "./registry";
import { state } from "./state";

/** The members of the application object `App` that this file uses. */
interface Kernel {
  ready: boolean;
  emit: EventBus["emit"];
  setTool(id: string): void;
  edit<T>(label: string, fn: () => T): T;
  Project: { addLayer(type: string, options?: { background?: boolean }): unknown };
  _need(def: { id?: string } | null | undefined, what: string): void;
  _initPlugin(def: PluginDef): void;
}

const toolCommand = (tool: ToolDef, app: () => Kernel): CommandDef => ({
  id: `tool.${tool.id}`,
  label: `Công cụ: ${tool.label}`,
  shortcut: tool.shortcut,
  category: "Công cụ",
  menu: tool.menu,
  run: () => app().setTool(tool.id),
});

/**
 * Because of `||`, an empty `commandLabel` counts as missing too: a type labelled "Video" then
 * gets the command "Thêm video".
 */
const newLayerCommand = (type: LayerTypeDef, app: () => Kernel): CommandDef => ({
  id: `layer.new.${type.id}`,
  label: type.commandLabel || `Thêm ${type.label.toLowerCase()}`,
  category: "Lớp",
  shortcut: type.shortcut,
  run() {
    const { background } = type;
    const layer = app().edit(`Tạo lớp ${type.label}`, () => app().Project.addLayer(type.id, { background }));
    // This comes after `edit` has returned the layer, so it stays outside the callback that makes
    // the change.
    type.startTyping?.();
    return layer;
  },
});

/**
 * Sets what happens when something is added to a registry: a new tool also gets a command, and `registry:changed` is
 * emitted.
 */
export function handleRegistrations(app: () => Kernel): void {
  const changed = (kind: string, { id }: Ordered) => app().emit("registry:changed", { kind, id });
  reg.tools.onAdd = (tool) => {
    for (const row of tool.options) {
      // Tools share option values by key, so `??=` keeps a value that is already set: if two tools
      // give one key the defaults 10 and 20, the tool added first wins. Defaults such as 0 or
      // false are used as well, since only undefined is skipped.
      if (row.key && row.default !== undefined) state.toolOpts[row.key] ??= row.default;
    }
    reg.commands.add(toolCommand(tool, app));
    changed("tool", tool);
  };
  reg.layerTypes.onAdd = (type) => {
    if (type.creatable) reg.commands.add(newLayerCommand(type, app));
    changed("layerType", type);
  };
  reg.panels.onAdd = (panel) => changed("panel", panel);
  reg.commands.onAdd = (command) => changed("command", command);
  reg.menus.onAdd = (menu) => changed("menu", menu);
  reg.exporters.onAdd = (exporter) => changed("exporter", exporter);
  // Widgets are announced with the kind "command". The prefix keeps their ids apart from those of
  // real commands: "zoom" becomes "widget:zoom".
  reg.toolbarWidgets.onAdd = ({ id }) => changed("command", { id: `widget:${id}` });
  reg.plugins.onAdd = (plugin) => {
    // Before the application is ready, a plugin is only listed and not initialised here.
    if (app().ready) app()._initPlugin(plugin);
  };
}

/**
 * Returns the functions with which outside plugins add tools, panels, commands and so on. Such plugins can't import
 * modules of the program; they know only the application object `App`.
 */
export function registration(app: () => Kernel) {
  let unnamed = 0;
  // The generated id comes after the spread, so it replaces an id in `def`. Menu items, draw hooks
  // and state modifiers share the counter, which gives "#1", "#2" and so on.
  const nameless = <T extends object>(def: T): T & Ordered => ({ ...def, id: `#${++unnamed}` });

  function join<T extends Ordered, G extends Ordered>(list: OrderedList<T, G>, def: G, what: string): T {
    app()._need(def, what);
    list.add(def);
    // Looks the entry up again instead of returning `def`, because the registry may hold a
    // completed copy with defaults such as `label`.
    return list.get(def.id)!;
  }

  return {
    registerTool: (def: Given<ToolDef, "label" | "group" | "order" | "options" | "cursor">): ToolDef =>
      join(reg.tools, def, "registerTool"),
    registerPanel: (def: Given<PanelDef, "title" | "dock" | "order" | "visible">): PanelDef =>
      join(reg.panels, def, "registerPanel"),
    registerLayerType: (def: Given<LayerTypeDef, "label" | "color" | "creatable">): LayerTypeDef =>
      join(reg.layerTypes, def, "registerLayerType"),
    registerCommand: (def: CommandDef): CommandDef => join(reg.commands, def, "registerCommand"),
    registerMenu: (def: Given<MenuDef, "order">): void => void join(reg.menus, def, "registerMenu"),
    // The default order is filled in here, as `menuItems` has no function for defaults. It
    // precedes the spread, so an order in `def` wins.
    registerMenuItem: (def: Given<Omit<MenuItemDef, "id">, "order">): void =>
      void reg.menuItems.add(nameless({ order: DEFAULT_ORDER, ...def })),
    registerExporter: (def: Given<ExporterDef, "label" | "options" | "order">): void =>
      void join(reg.exporters, def, "registerExporter"),
    registerPropertySection: (def: Given<PropertySectionDef, "order" | "appliesTo">): void =>
      void join(reg.sections, def, "registerPropertySection"),
    registerFileHandler: (def: FileHandlerDef): void =>
      void join(reg.fileHandlers, def, "registerFileHandler"),
    registerToolbarWidget: (def: Given<ToolbarWidgetDef, "order">): void =>
      void join(reg.toolbarWidgets, def, "registerToolbarWidget"),
    registerPlugin: (def: PluginDef): void => void join(reg.plugins, def, "registerPlugin"),

    /**
     * `place` gives the hook an id and an order. If omitted, hooks run in the order in which they were registered.
     */
    registerDrawHook: (run: DrawHook, place?: DrawHookPlace): void =>
      void reg.drawHooks.add({ ...(place ?? nameless({})), run }),
    // Works like `registerDrawHook`: `run` comes last, and without `place` the entry gets a
    // generated id but no order.
    registerStateModifier: (run: StateModifier, place?: StateModifierPlace): void =>
      void reg.stateModifiers.add({ ...(place ?? nameless({})), run }),
  };
}
