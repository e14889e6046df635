import { App } from "../../core/app";
import type { PressOwner, ToolDef, ToolEvent } from "../../core/defs";
import { presses } from "../../core/registry";
import { toolCursor, Viewer } from "./api";

function usesAlt(tool: ToolDef | undefined, event: PointerEvent): boolean {
  const uses = tool?.usesAlt;
  return typeof uses === "function" ? uses(event) : !!uses;
}

function startsPan(event: PointerEvent): boolean {
  if (event.button === 1) return true;
  return event.button === 0 && (Viewer.tempPan || (event.altKey && !usesAlt(App.getTool(), event)));
}

/** Moves the viewer's picture with the pointer until the press ends. */
export function grabView(press: ToolEvent): PressOwner {
  const { panX, panY, fitMode } = Viewer;
  let { sx, sy } = press;
  const rest = () => Viewer.setCursor(Viewer.tempPan ? "grab" : toolCursor());
  Viewer.setCursor("grabbing");
  return {
    viewOnly: true,
    move(event) {
      Viewer.panBy(event.sx - sx, event.sy - sy);
      ({ sx, sy } = event);
    },
    up: rest,
    end(why) {
      rest();
      if (why !== "cancel") return;
      Object.assign(Viewer, { panX, panY, fitMode });
      Viewer.applyView();
    },
  };
}

presses.add({
  id: "pan",
  order: -30,
  press(event) {
    if (!startsPan(event.raw as PointerEvent)) return null;
    event.raw.preventDefault();
    return grabView(event);
  },
});

/**
 * Presses of the right button open the context menu, so the current tool doesn't receive them. `viewOnly` means that
 * a press doesn't edit anything.
 */
presses.add({
  id: "menu",
  order: -20,
  press(event) {
    if (event.button !== 2) return null;
    event.raw.preventDefault();
    return { viewOnly: true };
  },
});
