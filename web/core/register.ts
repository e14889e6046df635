import type {
  CommandDef,
  DrawHook,
  DrawHookPlace,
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
  StateModifier,
  ToolbarWidgetDef,
  ToolDef,
} from "./defs";
import type { EventBus } from "./events";
import { DEFAULT_ORDER, type Ordered } from "./ordered";
import { reg } from "./registry";
import { state } from "./state";

/** What registering a definition needs of the application object. */
interface Kernel {
  ready: boolean;
  emit: EventBus["emit"];
  setTool(id: string): void;
  edit<T>(label: string, fn: () => T): T;
  Project: { addLayer(type: string, options: { background?: boolean }): unknown };
  _need(def: { id?: string } | null | undefined, what: string): void;
  _initPlugin(def: PluginDef): void;
}

/** The registration functions of the application object, which calls them as its own members. */
export function registration(app: () => Kernel) {
  const changed = (kind: string, id: string) => app().emit("registry:changed", { kind, id });
  let unnamed = 0;
  const nameless = <T extends object>(def: T): T & Ordered => ({ ...def, id: `#${++unnamed}` });

  return {
    registerTool(def: Given<ToolDef, "label" | "group" | "order" | "options" | "cursor">): ToolDef {
      app()._need(def, "registerTool");
      const filled = { label: def.id, group: "tools", order: DEFAULT_ORDER, options: [], cursor: "default" };
      const tool: ToolDef = { ...filled, ...def };
      reg.tools.add(tool);
      for (const row of tool.options) {
        if (row.key && row.default !== undefined) state.toolOpts[row.key] ??= row.default;
      }
      this.registerCommand({
        id: `tool.${tool.id}`,
        label: `Công cụ: ${tool.label}`,
        shortcut: tool.shortcut,
        category: "Công cụ",
        run: () => app().setTool(tool.id),
      });
      changed("tool", tool.id);
      return tool;
    },

    registerPanel(def: Given<PanelDef, "title" | "dock" | "order" | "visible">): PanelDef {
      app()._need(def, "registerPanel");
      const panel: PanelDef = { title: def.id, dock: "right", order: DEFAULT_ORDER, visible: true, ...def };
      reg.panels.add(panel);
      changed("panel", panel.id);
      return panel;
    },

    registerLayerType(def: Given<LayerTypeDef, "label" | "color" | "creatable">): LayerTypeDef {
      app()._need(def, "registerLayerType");
      const type: LayerTypeDef = { label: def.id, color: "#888", creatable: false, ...def };
      reg.layerTypes.add(type);
      if (type.creatable) {
        this.registerCommand({
          id: `layer.new.${type.id}`,
          label: type.commandLabel || `Thêm ${type.label.toLowerCase()}`,
          category: "Lớp",
          shortcut: type.shortcut,
          run() {
            const { background } = type;
            const layer = app().edit(`Tạo lớp ${type.label}`, () =>
              app().Project.addLayer(type.id, { background }),
            );
            type.startTyping?.();
            return layer;
          },
        });
      }
      changed("layerType", type.id);
      return type;
    },

    registerCommand(def: CommandDef): CommandDef {
      app()._need(def, "registerCommand");
      reg.commands.add(def);
      changed("command", def.id);
      return def;
    },

    registerMenu(def: Given<MenuDef, "order">): void {
      app()._need(def, "registerMenu");
      reg.menus.add({ order: DEFAULT_ORDER, ...def });
    },

    registerMenuItem(def: Given<MenuItemDef, "order">): void {
      reg.menuItems.add(nameless({ order: DEFAULT_ORDER, ...def }));
    },

    registerLayerMenuItems(def: LayerMenuItems): void {
      app()._need(def, "registerLayerMenuItems");
      reg.layerMenuItems.add(def);
    },

    registerExporter(def: Given<ExporterDef, "label" | "options" | "order">): void {
      app()._need(def, "registerExporter");
      reg.exporters.add({ label: def.id, options: [], order: DEFAULT_ORDER, ...def });
      changed("exporter", def.id);
    },

    registerPropertySection(def: Given<PropertySectionDef, "order" | "appliesTo">): void {
      app()._need(def, "registerPropertySection");
      reg.sections.add({ order: DEFAULT_ORDER, appliesTo: () => true, ...def });
    },

    registerFileHandler(def: FileHandlerDef): void {
      app()._need(def, "registerFileHandler");
      reg.fileHandlers.add(def);
    },

    registerToolbarWidget(def: Given<ToolbarWidgetDef, "order">): void {
      app()._need(def, "registerToolbarWidget");
      reg.toolbarWidgets.add({ order: DEFAULT_ORDER, ...def });
      changed("command", `widget:${def.id}`);
    },

    registerPlugin(def: PluginDef): void {
      app()._need(def, "registerPlugin");
      reg.plugins.add(def);
      if (app().ready) app()._initPlugin(def);
    },

    registerPress(def: PressDef): void {
      app()._need(def, "registerPress");
      reg.presses.add(def);
    },

    /** `place` names the hook and gives its order; without it the hook comes in load order. */
    registerDrawHook(run: DrawHook, place?: DrawHookPlace): void {
      reg.drawHooks.add({ ...(place ?? nameless({})), run });
    },

    registerStateModifier(run: StateModifier, place?: Ordered): void {
      reg.stateModifiers.add({ ...(place ?? nameless({})), run });
    },
  };
}
