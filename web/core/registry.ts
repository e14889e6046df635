/*
 * Creates one ordered list for each kind of extension and gathers them in `reg`, through which
 * other modules add entries and attach `onAdd` callbacks. Many lists get a function that completes
 * a new definition. It spreads the definition over the defaults, so given fields win, but a field
 * explicitly set to undefined also overrides its default.
 */
import type {
  CommandDef,
  DrawHookDef,
  ExporterDef,
  FileHandlerDef,
  Given,
  LayerMenuItems,
  LayerTypeDef,
  MenuDef,
  MenuItemDef,
  PanelDef,
  PluginDef,
  PressDef,
  PropertySectionDef,
  StateModifierDef,
  ToolbarWidgetDef,
  ToolDef,
} from "./defs";
import { OrderedList, DEFAULT_ORDER as order } from "./ordered";

/**
 * A tool given only as `{ id: "x" }` gets the label "x" and no options. The empty array matters,
 * because `handleRegistrations` loops over `options` without checking it.
 */
export const tools = new OrderedList<
  ToolDef,
  Given<ToolDef, "label" | "group" | "order" | "options" | "cursor">
>("Công cụ", (def) => ({ label: def.id, group: "tools", order, options: [], cursor: "default", ...def }));

export const panels = new OrderedList<PanelDef, Given<PanelDef, "title" | "dock" | "order" | "visible">>(
  "Bảng",
  (def) => ({ title: def.id, dock: "right", order, visible: true, ...def }),
);

/**
 * Types aren't creatable unless they say so, and without that flag `handleRegistrations` adds no
 * command for a new layer.
 */
export const layerTypes = new OrderedList<LayerTypeDef, Given<LayerTypeDef, "label" | "color" | "creatable">>(
  "Loại lớp",
  (def) => ({ label: def.id, color: "#888", creatable: false, ...def }),
);

/** A command that replaces another one with the same id also takes over its places in the menus. */
export const commands: OrderedList<CommandDef> = new OrderedList<CommandDef>("Lệnh", (def) => {
  // Must run before the new command takes the id, while `get` still finds the earlier one.
  // Referring to `commands` inside its own initialiser works because this function runs only after
  // the constant is set.
  const menu = commands.get(def.id)?.menu;
  // Changes the passed definition itself. A menu that the new command names is kept.
  if (menu) def.menu ??= menu;
  return def;
});

export const menus = new OrderedList<MenuDef, Given<MenuDef, "order">>("Menu", (def) => ({ order, ...def }));
/** Menu entries that are no commands. Commands name their places in the menus themselves. */
export const menuItems = new OrderedList<MenuItemDef>("Mục menu");
export const layerMenuItems = new OrderedList<LayerMenuItems>("Menu lớp");

export const exporters = new OrderedList<ExporterDef, Given<ExporterDef, "label" | "options" | "order">>(
  "Xuất",
  (def) => ({ label: def.id, options: [], order, ...def }),
);

/**
 * Without `appliesTo`, a section applies to everything.
 */
export const sections = new OrderedList<PropertySectionDef, Given<PropertySectionDef, "order" | "appliesTo">>(
  "Mục thuộc tính",
  (def) => ({ order, appliesTo: () => true, ...def }),
);

export const toolbarWidgets = new OrderedList<ToolbarWidgetDef, Given<ToolbarWidgetDef, "order">>(
  "toolbarWidget",
  (def) => ({ order, ...def }),
);

export const plugins = new OrderedList<PluginDef>("Plugin");
export const fileHandlers = new OrderedList<FileHandlerDef>("Nhập tệp");
export const drawHooks = new OrderedList<DrawHookDef>("drawHook");
export const presses = new OrderedList<PressDef>("Nhấn trên khung hình");
export const stateModifiers = new OrderedList<StateModifierDef>("stateModifier");

/** All registries. Iterating over one yields its entries sorted by `order`. */
export const reg = {
  tools,
  panels,
  layerTypes,
  commands,
  menus,
  menuItems,
  layerMenuItems,
  exporters,
  sections,
  plugins,
  toolbarWidgets,
  fileHandlers,
  drawHooks,
  presses,
  stateModifiers,
};

export type Registries = typeof reg;
