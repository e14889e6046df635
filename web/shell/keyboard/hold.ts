import { App } from "../../core/app";
import { reg } from "../../core/registry";
import { util } from "../../core/util";
import { Keyboard, type KeyboardApi } from "./api";

const DRAG_PX = 3;

function guarded(id: string, run: () => void): void {
  try {
    run();
  } catch (error) {
    console.error(`[hold ${id}]`, error);
  }
}

export function startHold(id: string, event: KeyboardEvent): void {
  const { x, y } = Keyboard.mouse;
  const key = event.key.toLowerCase();
  Keyboard.held = { id, key, code: event.code, t0: util.inputTime(), moved: false, x0: x, y0: y };
  guarded(id, () => reg.commands.get(id)?.hold?.down?.(event));
}

/**
 * Whether the event releases the held key. If Shift was pressed meanwhile, the release reports another character, so
 * the key's position is compared too.
 */
export function releasesHold(event: KeyboardEvent): boolean {
  const held = Keyboard.held;
  if (!held) return false;
  return event.key.toLowerCase() === held.key || (event.code !== "" && event.code === held.code);
}

export function trackPointer(event: PointerEvent): void {
  const { clientX: x, clientY: y } = event;
  Keyboard.mouse.x = x;
  Keyboard.mouse.y = y;
  const held = Keyboard.held;
  if (held && event.buttons && Math.hypot(x - held.x0, y - held.y0) > DRAG_PX) held.moved = true;
}

export function trackAlt(event: KeyboardEvent | FocusEvent): void {
  const down = "altKey" in event && event.altKey;
  if (down === Keyboard.altDown) return;
  Keyboard.altDown = down;
  App.Viewer?.drawOverlay();
}

/** Keys that act while they are held. Tapping such a key can run another command. */
export const hold = {
  held: null,
  altDown: false,
  mouse: { x: 0, y: 0 },
  TAP_MS: 350,

  holding: (id) => Keyboard.held?.id === id,

  endHold({ cancel = false } = {}) {
    const held = Keyboard.held;
    if (!held) return;
    Keyboard.held = null;
    const command = reg.commands.get(held.id);
    const { moved } = held;
    const dur = util.inputTime() - held.t0;
    guarded(held.id, () => command?.hold?.up?.(undefined, { dur, moved, cancel }));
    if (!cancel && !moved && dur < Keyboard.TAP_MS && command?.tap) App.runCommand(command.tap);
  },
} satisfies Partial<KeyboardApi>;
