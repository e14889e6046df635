/*
 * Builds the toolbar from the registered tools, commands and widgets, then keeps it current. A
 * full build replaces all children of the bar and ends with a light update, which changes only
 * classes, flags, visibility and the hint of existing elements. The two are linked by data
 * attributes: ids written into the buttons and widget containers are read back later to find the
 * registry entries. The bar element is remembered from the first build, so later rebuilds need no
 * argument.
 */
import { App } from "../core/app";
import type { CommandDef, ToolbarWidgetDef, ToolDef } from "../core/defs";
import { commands, toolbarWidgets, tools } from "../core/registry";
import { util } from "../core/util";
import { iconEl } from "../ui/icons";
import { Keyboard } from "./keyboard/api";

const ICON_SIZE_PX = 18;

let bar: HTMLElement | null = null;

function button(data: Record<string, string>, icon: string | undefined, tip: string, run: () => void) {
  // Shortcuts of tools are looked up under the id with the prefix `tool.`, those of commands under
  // the plain id.
  const key = Keyboard.label(data["cmd"] ?? `tool.${data["tool"]}`);
  const title = key ? `${tip} (${key})` : tip;
  const props = { class: "tool-btn", type: "button", dataset: data, title, "aria-label": tip, onclick: run };
  return util.h("button", props, icon && iconEl(icon, ICON_SIZE_PX));
}

const separator = () => util.h("div", { class: "tb-sep" });

/**
 * Returns the tools that have a button, in groups. Groups are sorted by their smallest `order`, and tools by their
 * own.
 */
function toolGroups(): ToolDef[][] {
  const groups = new Map<string, ToolDef[]>();
  for (const tool of tools.registered()) {
    // The array is copied on each addition, so the sort below reorders only arrays made here.
    if (!tool.hidden) groups.set(tool.group, [...(groups.get(tool.group) ?? []), tool]);
  }
  const sorted = [...groups.values()].map((tools) => tools.sort((a, b) => a.order - b.order));
  // A group exists only once a tool was put into it, so `a[0]` is defined. Groups starting at
  // orders 10 and 5 come out as 5, 10.
  return sorted.sort((a, b) => a[0]!.order - b[0]!.order);
}

function toolButtons(): HTMLElement[] {
  return toolGroups().flatMap((tools, i) => {
    const buttons = tools.map(({ id, icon, label }) =>
      button({ tool: id }, icon ?? "star", label, () => App.setTool(id)),
    );
    // Separators stand between groups only: three groups give two of them.
    return i === 0 ? buttons : [separator(), ...buttons];
  });
}

function commandButtons(): HTMLElement[] {
  const shown = commands.sorted().filter((command) => command.toolbar === "main");
  const buttons = shown.map(({ id, icon, label }: CommandDef) =>
    button({ cmd: id }, icon, label, () => App.runCommand(id)),
  );
  return buttons.length === 0 ? [] : [separator(), ...buttons];
}

/**
 * Keeps an error thrown by one widget from stopping the rest of the toolbar. The error is logged
 * with the widget's id.
 */
function guarded(widget: ToolbarWidgetDef, run: () => void): void {
  try {
    run();
  } catch (error) {
    console.error(`[toolbarWidget ${widget.id}]`, error);
  }
}

function widgetElements(): HTMLElement[] {
  return toolbarWidgets.sorted().flatMap((widget) => {
    const container = util.h("div", { class: "tb-widget", dataset: { widget: widget.id } });
    guarded(widget, () => widget.build(container, App));
    // The separator must directly precede its container, because `updateWidget` hides it through
    // `previousElementSibling`.
    return [util.h("div", { class: "tb-sep tb-wsep", "data-widget-sep": widget.id }), container];
  });
}

/**
 * Without an argument this rebuilds the bar used before, and does nothing if there was none.
 */
export function renderToolbar(element = bar): void {
  if (!element) return;
  bar = element;
  bar.replaceChildren(
    ...toolButtons(),
    ...commandButtons(),
    ...widgetElements(),
    util.h("div", { class: "tb-spacer" }),
    util.h("div", { class: "tb-hint", id: "tool-hint" }),
  );
  updateToolbar();
}

function updateWidget(container: HTMLElement): void {
  const widget = toolbarWidgets.get(container.dataset["widget"] ?? "");
  if (!widget) return;
  guarded(widget, () => {
    // A widget without a `visible` function is always shown. Hidden widgets aren't refreshed.
    const visible = !widget.visible || widget.visible();
    container.hidden = !visible;
    (container.previousElementSibling as HTMLElement).hidden = !visible;
    if (visible) widget.refresh?.(container);
  });
}

/** Updates which buttons are active and enabled. Runs on every selection, so it creates no elements. */
export function updateToolbar(): void {
  if (!bar) return;
  for (const element of bar.querySelectorAll<HTMLButtonElement>(".tool-btn")) {
    const { tool, cmd } = element.dataset;
    if (tool) element.classList.toggle("active", tool === App.state.tool);
    // Only an explicit false disables the button. A command without an `enabled` function yields
    // undefined and stays usable.
    if (cmd) element.disabled = commands.get(cmd)?.enabled?.() === false;
  }
  for (const container of bar.querySelectorAll<HTMLElement>(".tb-widget")) updateWidget(container);
  const hint = bar.querySelector<HTMLElement>(".tb-hint");
  const text = App.getTool()?.hint ?? "";
  if (hint) hint.title = hint.textContent = text;
}

/** Rebuilds the toolbar if a registered command or a changed shortcut affects it. */
export function followRegistry({ kind, id }: { kind: string; id: string }): void {
  const command = kind === "command" ? commands.get(id) : undefined;
  // A command may have left the main toolbar while its button is still there. Finding that button
  // forces the rebuild that removes it.
  const shown = bar?.querySelector(`[data-cmd="${CSS.escape(id)}"]`);
  // If the id is no longer registered, `command` is undefined and the toolbar is rebuilt. Ids with
  // the prefix `tool.` count as well, since tooltips of tools show their shortcuts.
  const isUnaffected = command && command.toolbar !== "main" && !id.startsWith("tool.") && !shown;
  if (kind === "tool" || (kind === "command" && !isUnaffected)) renderToolbar();
}
