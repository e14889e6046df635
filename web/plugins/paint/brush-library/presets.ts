/*
 * Holds the operations on the preset library that the panel and the import build on. Lookups go
 * through the joined list of built-in and user presets, while changes to a preset's content are
 * made only on entries of `BrushLib.user`. New presets pass through `addPreset`, which settles id
 * and name but neither stores nor announces anything; its callers do that, here through `changed`.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Brush, type BrushKind, type BrushParams } from "../../../tools/brush/api";
import {
  BrushLib,
  type BrushLibApi,
  type PresetEntry,
  type SavedPreset,
  type UserPreset,
} from "../brush-library-api";
import { storeSoon } from "./store";

/**
 * The blend mode decides, not the tool: a brush that paints with "erase" counts as an eraser.
 */
export const kindOf = ({ blend }: BrushParams): BrushKind => (blend === "erase" ? "eraser" : "brush");

/**
 * The parameters are cloned, so later edits in the library don't reach the copy. Favourite mark,
 * source and time of creation are left out.
 */
export const toSaved = ({ id, name, kind, params }: SavedPreset): SavedPreset => ({
  id,
  name,
  kind,
  params: util.clone(params),
});

/**
 * Joins the time in base 36 with a random number from 0 to 1295, which is one or two more digits.
 * Two presets made in the same millisecond can still collide, hence the loop.
 */
function freshId(): string {
  for (;;) {
    const id = `u${Date.now().toString(36)}${Math.floor(Math.random() * 1296).toString(36)}`;
    if (!BrushLib.get(id)) return id;
  }
}

/**
 * If "A" and "A 2" are taken, "A" becomes "A 3". Names of built-in presets count as taken too.
 */
function uniqueName(name: string): string {
  const taken = new Set(BrushLib.all().map((preset) => preset.name));
  let free = name;
  for (let n = 2; taken.has(free); n++) free = `${name} ${n}`;
  return free;
}

/** Adds a brush preset. If its id or name is already used, the preset gets another one. */
export function addPreset(
  given: Omit<SavedPreset, "id"> & Pick<UserPreset, "source"> & { id?: string },
): string {
  const id = given.id && !BrushLib.get(given.id) ? given.id : freshId();
  const preset: UserPreset = {
    id,
    name: uniqueName(given.name),
    params: Brush.norm(given.params),
    kind: given.kind,
    builtin: false,
    created: Date.now(),
  };
  if (given.source) preset.source = given.source;
  BrushLib.user.push(preset);
  return id;
}

/**
 * Finds nothing for a built-in preset, which is how update, rename and remove refuse those.
 */
const ownPreset = (id: string) => BrushLib.user.find((preset) => preset.id === id);

/**
 * Call this after the library was changed, because listeners may read it during the event.
 */
function changed(payload: { id: string; removed?: boolean; fav?: boolean }): void {
  storeSoon();
  App.emit("brush:presets", payload);
}

export const presets = {
  all() {
    const entry = (
      preset: SavedPreset & { builtin: boolean; source?: PresetEntry["source"] },
    ): PresetEntry => ({
      id: preset.id,
      name: preset.name,
      params: preset.params,
      kind: preset.kind,
      builtin: preset.builtin,
      fav: Object.hasOwn(BrushLib.favs, preset.id),
      ...(preset.source && { source: preset.source }),
    });
    return [...Brush.presets.sorted(), ...BrushLib.user].map(entry);
  },

  // The entry is a new object, but its `params` are those of the library, so callers must not
  // modify them.
  get: (id) => BrushLib.all().find((preset) => preset.id === id) ?? null,

  apply(id, kind = Brush.kindOfTool()) {
    const preset = BrushLib.get(id);
    if (preset) Brush.apply(kind, preset.params, id);
    return preset !== null;
  },

  saveCurrent(kind = Brush.kindOfTool(), name = "") {
    const params = Brush.get(kind);
    // The kind follows the blend mode and can differ from `kind`, the tool whose parameters are
    // saved.
    const id = addPreset({ name: name.trim() || "Preset của tôi", kind: kindOf(params), params });
    // The tool now works with the saved preset and has no unsaved edits. This is set before the
    // events, so listeners see the new state.
    Brush.activeId[kind] = id;
    Brush.dirty[kind] = false;
    changed({ id });
    App.emit("brush:changed", { kind, preset: id });
    return id;
  },

  updateFromCurrent(id, kind = Brush.kindOfTool()) {
    const preset = ownPreset(id);
    if (!preset) return false;
    preset.params = Brush.get(kind);
    changed({ id });
    return true;
  },

  rename(id, name) {
    const preset = ownPreset(id);
    if (!preset || !name.trim()) return false;
    preset.name = name.trim();
    changed({ id });
    return true;
  },

  remove(id) {
    if (!ownPreset(id)) return false;
    BrushLib.user = BrushLib.user.filter((preset) => preset.id !== id);
    delete BrushLib.favs[id];
    for (const kind of ["brush", "eraser"] as const) {
      // Only the link to the removed preset is cut; the brush's parameters aren't touched here.
      if (Brush.activeId[kind] === id) Brush.activeId[kind] = "default";
    }
    changed({ id, removed: true });
    return true;
  },

  duplicate(id) {
    const preset = BrushLib.get(id);
    if (!preset) return null;
    const copy = addPreset({ name: `${preset.name} (bản sao)`, kind: preset.kind, params: preset.params });
    changed({ id: copy });
    return copy;
  },

  toggleFav(id) {
    const preset = BrushLib.get(id);
    if (!preset) return false;
    if (preset.fav) delete BrushLib.favs[id];
    else BrushLib.favs[id] = 1;
    // `fav: true` tells listeners that a favourite mark changed, not that it is now set.
    changed({ id, fav: true });
    // `preset` was read before the change, so its opposite is the new state. An unknown id also
    // gives false.
    return !preset.fav;
  },

  resetDefaults: (kind = Brush.kindOfTool()) => Brush.reset(kind),
} satisfies Partial<BrushLibApi>;
