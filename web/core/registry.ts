import type {
  CommandDef,
  DrawHook,
  DrawHookPlace,
  ExporterDef,
  FileHandlerDef,
  LayerMenuItems,
  LayerTypeDef,
  MenuDef,
  MenuItemDef,
  PanelDef,
  PluginDef,
  PressDef,
  PropertySectionDef,
  StateModifier,
  ToolbarWidgetDef,
  ToolDef,
} from "./defs";
import { type Ordered, OrderedList } from "./ordered";

export interface Hook<F> extends Ordered {
  run: F;
}

/** What features plugged in. Readers take the entries by `order`. */
export const reg = {
  tools: new OrderedList<ToolDef>("Công cụ"),
  panels: new OrderedList<PanelDef>("Bảng"),
  layerTypes: new OrderedList<LayerTypeDef>("Loại lớp"),
  commands: new OrderedList<CommandDef>("Lệnh"),
  menus: new OrderedList<MenuDef>("Menu"),
  exporters: new OrderedList<ExporterDef>("Xuất"),
  menuItems: new OrderedList<MenuItemDef & Ordered>("Mục menu"),
  layerMenuItems: new OrderedList<LayerMenuItems>("Menu lớp"),
  sections: new OrderedList<PropertySectionDef>("Mục thuộc tính"),
  plugins: new OrderedList<PluginDef>("Plugin"),
  toolbarWidgets: new OrderedList<ToolbarWidgetDef>("toolbarWidget"),
  fileHandlers: new OrderedList<FileHandlerDef>("Nhập tệp"),
  drawHooks: new OrderedList<Hook<DrawHook> & DrawHookPlace>("drawHook"),
  presses: new OrderedList<PressDef>("Nhấn trên khung hình"),
  stateModifiers: new OrderedList<Hook<StateModifier>>("stateModifier"),
};

export type Registries = typeof reg;
