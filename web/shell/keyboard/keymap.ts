import { App } from "../../core/app";
import type { CommandDef } from "../../core/defs";
import { reg } from "../../core/registry";
import { Keyboard, type KeyboardApi, type KeymapItem } from "./api";
import { combosOf } from "./names";

const NO_CATEGORY = "Khác";

const same = (a: readonly string[], b: readonly string[]): boolean =>
  a.length === b.length && a.every((combo, i) => combo === b[i]);

/**
 * Whether the command's `when` function allows the command now. If `when` throws an error, the command isn't allowed.
 */
function isAllowed(command: CommandDef | undefined): boolean {
  try {
    return !!command?.when?.();
  } catch {
    return false;
  }
}

function assignKeys(command: CommandDef, combos: readonly string[]): void {
  for (const combo of combos) {
    if (!command.when) {
      Keyboard.map.set(combo, command.id);
      continue;
    }
    const sharingCommands = Keyboard.alts.get(combo);
    if (sharingCommands) sharingCommands.push(command.id);
    else Keyboard.alts.set(combo, [command.id]);
    if (!Keyboard.map.has(combo)) Keyboard.map.set(combo, command.id);
  }
}

const priorityOf = (id: string): number => reg.commands.get(id)?.priority ?? 0;

/**
 * Removes the key combination `combo` from the command `id`. If `replacement` is given, the command gets this
 * combination instead.
 */
function removeKey(id: string, combo: string, replacement: string | undefined): void {
  const rest = Keyboard.get(id).filter((key) => key !== combo);
  if (replacement && replacement !== combo && !rest.includes(replacement)) rest.push(replacement);
  Keyboard.overrides.set(id, rest);
}

/** Assigns keys to commands, from the default shortcuts and the user's own. */
export const keymap = {
  map: new Map(),
  alts: new Map(),

  owner: (spec) => Keyboard.map.get(Keyboard.norm(spec)),

  defaults: (id) => combosOf(reg.commands.get(id)?.shortcut),
  get: (id) => [...(Keyboard.overrides.get(id) ?? Keyboard.defaults(id))],
  isCustom: (id) => Keyboard.overrides.has(id),
  label: (id) => Keyboard.get(id)[0] ?? "",
  labelAll: (id) => Keyboard.get(id).join(" / "),

  list() {
    return reg.commands
      .registered()
      .map(({ id, category, label }) => ({
        id,
        category: category || NO_CATEGORY,
        label,
        shortcut: Keyboard.labelAll(id),
      }))
      .filter((row) => row.shortcut);
  },

  groups() {
    const groups = new Map<string, KeymapItem[]>();
    for (const { id, label, category } of reg.commands.registered()) {
      const name = category || NO_CATEGORY;
      const items = groups.get(name) ?? [];
      groups.set(name, items);
      items.push({
        id,
        label,
        keys: Keyboard.get(id),
        defaults: Keyboard.defaults(id),
        custom: Keyboard.isCustom(id),
      });
    }
    return [...groups].map(([category, items]) => ({ category, items }));
  },

  set(id, specs) {
    const combos = [...new Set(combosOf(specs))];
    if (same(combos, Keyboard.defaults(id))) Keyboard.overrides.delete(id);
    else Keyboard.overrides.set(id, combos);
    Keyboard.changed();
  },

  bind(id, spec, slot, options = {}) {
    const combo = Keyboard.norm(spec);
    const other = Keyboard.owner(combo);
    const keys = Keyboard.get(id);
    if (other !== undefined && other !== id) {
      if (!options.swap && !options.take) return { conflict: other };
      removeKey(other, combo, options.swap ? keys[slot] : undefined);
    }
    if (slot >= 0 && slot < keys.length) keys[slot] = combo;
    else keys.push(combo);
    Keyboard.set(id, keys);
    return { ok: true };
  },

  unbind(id, slot) {
    Keyboard.set(
      id,
      Keyboard.get(id).filter((_, i) => i !== slot),
    );
  },

  reset(id) {
    Keyboard.overrides.delete(id);
    Keyboard.changed();
  },

  resetAll() {
    Keyboard.overrides.clear();
    Keyboard.changed();
  },

  changed() {
    Keyboard.save();
    Keyboard.rebuild();
    App.emit("keymap:changed");
  },

  /**
   * Rebuilds the map from key combinations to commands. The user's own shortcuts are added last and override the
   * defaults. If two commands have the same default shortcut, the later command wins.
   */
  rebuild() {
    Keyboard.map.clear();
    Keyboard.alts.clear();
    for (const command of reg.commands.registered()) {
      if (!Keyboard.overrides.has(command.id)) assignKeys(command, combosOf(command.shortcut));
    }
    for (const [id, combos] of Keyboard.overrides) {
      const command = reg.commands.get(id);
      if (command) assignKeys(command, combos);
    }
    for (const ids of Keyboard.alts.values()) ids.sort((a, b) => priorityOf(b) - priorityOf(a));
  },

  resolve(combo) {
    const chosen = Keyboard.alts.get(combo)?.find((id) => isAllowed(reg.commands.get(id)));
    if (chosen !== undefined) return chosen;
    const fallback = Keyboard.map.get(combo);
    return fallback !== undefined && !reg.commands.get(fallback)?.when ? fallback : undefined;
  },
} satisfies Partial<KeyboardApi>;
