import type { KeySpec } from "../../core/defs";
import { SharedEntries } from "../../core/shared-entries";
import { stored } from "../../core/stored";
import { UI } from "../../ui/api";
import { Keyboard, type KeyboardApi, type KeyOverrides } from "./api";
import { combosOf } from "./names";

const STORAGE_KEY = "svl.keymap.v1";
const VERSION = 3;
const FORMAT = "Selvaro-keymap";
const READABLE = new Set<unknown>([FORMAT, "Kivrel-keymap"]);

interface Stored {
  format?: unknown;
  version?: number;
  overrides?: unknown;
}

function readOverrides(raw: unknown): KeyOverrides | null {
  if (!raw || typeof raw !== "object" || Array.isArray(raw)) return null;
  return new Map(Object.entries(raw).map(([id, specs]) => [id, combosOf(specs as KeySpec)]));
}

const shared = new SharedEntries<string[]>();

const readStored = () => stored.read(STORAGE_KEY) as Stored | null | undefined;

function upgrade(version = 1): void {
  if (version < 2) Keyboard.migrate();
  if (version < 3) Keyboard.migrate3();
}

/** Stores, exports and imports the shortcuts that the user has changed (`overrides`), and upgrades older ones. */
export const store = {
  overrides: new Map(),
  /** Shortcuts that were removed because the program now uses their keys itself. */
  migrationNotes: [],
  /**
   * The user's shortcuts for the former line tool, which now select the brush. `migrate3` sets them; null if there were
   * none.
   */
  lineNote: null,
  /** Keys that the program itself uses since version 1.8. */
  RESERVED_V18: ["P", "S", "R", "T", "A", "U", "Shift+P", "Shift+S", "Shift+R", "Shift+T", "Shift+A"],

  save() {
    const now = readStored();
    // Another window may have stored changes of other shortcuts, which must be kept. Shortcuts that an older version of
    // the program has stored are ignored here, because only `load` can convert them.
    const others = now?.version === VERSION ? readOverrides(now.overrides) : null;
    Keyboard.overrides = shared.merge(Keyboard.overrides, others ?? undefined);
    const value = { version: VERSION, overrides: Object.fromEntries(Keyboard.overrides) };
    if (stored.keep(STORAGE_KEY, value)) shared.noteStored(Keyboard.overrides);
  },

  load() {
    const keymap = readStored();
    Keyboard.overrides = readOverrides(keymap?.overrides) ?? new Map();
    shared.noteStored(Keyboard.overrides);
    if (keymap) upgrade(keymap.version);
  },

  /**
   * Since version 1.8, the program itself uses some keys (`RESERVED_V18`) to show the properties of layers. If the
   * user has given these keys to other commands, removes them there and tells the user.
   */
  migrate() {
    Keyboard.migrationNotes = [];
    for (const [id, combos] of [...Keyboard.overrides]) {
      if (id.startsWith("reveal.")) continue;
      const taken = combos.filter((combo) => Keyboard.RESERVED_V18.includes(combo));
      if (!taken.length) continue;
      for (const combo of taken) Keyboard.migrationNotes.push({ id, combo });
      const rest = combos.filter((combo) => !taken.includes(combo));
      if (rest.length) Keyboard.overrides.set(id, rest);
      else Keyboard.overrides.delete(id);
    }
    Keyboard.save();
    if (!Keyboard.migrationNotes.length) return;
    const notes = Keyboard.migrationNotes.map(({ id, combo }) => `${combo} (${id})`).join(", ");
    const why = "đã được thu hồi vì v1.8 dùng P/S/R/T/A/U để hiện thuộc tính. Xem Chỉnh sửa → Phím tắt...";
    setTimeout(() => UI.toast(`Phím tắt: ${notes} ${why}`, "warn"), 1500);
  },

  /** Version 3 merged the line tool into the brush. The user's shortcuts for the line tool now select the brush. */
  migrate3() {
    const keys = Keyboard.overrides.get("tool.line");
    Keyboard.lineNote = keys?.length ? [...keys] : null;
    if (Keyboard.lineNote) {
      const text = `Phím ${Keyboard.lineNote.join(" / ")} (Đường thẳng cũ) giờ chọn Cọ vẽ — giữ Ctrl khi vẽ để ra đường thẳng. Xem Chỉnh sửa → Phím tắt...`;
      setTimeout(() => UI.toast(text), 1800);
    }
    Keyboard.save();
  },

  exportJSON() {
    const overrides = Object.fromEntries([...Keyboard.overrides].map(([id, combos]) => [id, [...combos]]));
    return { format: FORMAT, version: VERSION, overrides };
  },

  importJSON(json) {
    const file = json as Stored | null | undefined;
    const overrides = READABLE.has(file?.format) ? readOverrides(file?.overrides) : null;
    if (!overrides) throw new Error("Tệp không phải cấu hình phím tắt của Kivrel");
    Keyboard.overrides = overrides;
    upgrade(file?.version);
    Keyboard.changed();
  },
} satisfies Partial<KeyboardApi>;
