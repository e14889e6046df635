import { App } from "../../../core/app";
import { SharedEntries } from "../../../core/shared-entries";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { Brush, type BrushKind, type BrushParams } from "../../../tools/brush/api";
import { UI } from "../../../ui/api";
import { BrushLib, type UserPreset } from "../brush-library-api";

const KEY = "svl.brush.v1";
const STORE_DELAY_MS = 150;
const KINDS = ["brush", "eraser"] as const;
const FULL =
  "Bộ nhớ của trình duyệt đã đầy: preset cọ không được lưu lại. Hãy xuất chúng ra tệp .vqbrush để khỏi mất.";

interface Store {
  user?: Partial<UserPreset>[];
  favs?: Record<string, 1>;
  active?: Partial<Record<BrushKind, { id?: string; params?: Partial<BrushParams> }>>;
}

type StoredPreset = Omit<UserPreset, "builtin" | "source">;

let hasChanges = false;
let hasWarned = false;
const sharedPresets = new SharedEntries<StoredPreset>();
const sharedFavs = new SharedEntries<1>();

function readStored(): Store | undefined {
  const saved = stored.read(KEY);
  return util.isRecord(saved) ? (saved as Store) : undefined;
}

/** Returns the stored brush presets by id. Entries without an id are left out. */
function presetsIn({ user }: Store): Map<string, StoredPreset> {
  const named = (Array.isArray(user) ? user : []).filter(
    (preset) => typeof preset?.id === "string" && preset.id,
  );
  const complete = ({ id = "", name, params, kind, created }: Partial<UserPreset>): StoredPreset => ({
    id,
    name: name || id,
    params: Brush.norm(params),
    kind: kind === "eraser" ? kind : "brush",
    created: Number(created) || 0,
  });
  return new Map(named.map((preset) => [preset.id!, complete(preset)]));
}

const favsIn = ({ favs }: Pick<Store, "favs">) =>
  new Map<string, 1>(util.isRecord(favs) ? Object.keys(favs).map((id) => [id, 1]) : []);

const ownPresets = () =>
  new Map(
    BrushLib.user.map(({ id, name, params, kind, created }) => [id, { id, name, params, kind, created }]),
  );

/** Replaces this window's brush library by lists that also contain the changes of other windows. */
function replaceLibrary(presets: ReadonlyMap<string, StoredPreset>, favs: ReadonlyMap<string, 1>): void {
  const sources = new Map(BrushLib.user.map(({ id, source }) => [id, source]));
  BrushLib.user = [...presets.values()].map((preset) => {
    const source = sources.get(preset.id);
    return { ...preset, builtin: false, ...(source && { source }) };
  });
  BrushLib.favs = Object.fromEntries(favs);
}

function write(): void {
  const storedNow = readStored();
  const presets = sharedPresets.merge(ownPresets(), storedNow && presetsIn(storedNow));
  const favs = sharedFavs.merge(favsIn(BrushLib), storedNow && favsIn(storedNow));
  replaceLibrary(presets, favs);
  const active = (kind: BrushKind) => ({ id: Brush.activeId[kind], params: Brush.get(kind) });
  const value = {
    version: 1,
    user: [...presets.values()],
    favs: BrushLib.favs,
    active: { brush: active("brush"), eraser: active("eraser") },
  };
  if (stored.keep(KEY, value)) {
    sharedPresets.noteStored(presets);
    sharedFavs.noteStored(favs);
  } else if (!hasWarned) {
    hasWarned = true;
    UI.toast(FULL, "warn");
  }
}

/**
 * Stores the brush library if it has changed. Writing an unchanged library could overwrite changes of another window.
 */
export function flush(): void {
  if (!hasChanges) return;
  hasChanges = false;
  write();
}

const flushLater = util.debounce(flush, STORE_DELAY_MS);
export function storeSoon(): void {
  hasChanges = true;
  flushLater();
}

function restoreActive(
  kind: BrushKind,
  saved: { id?: string; params?: Partial<BrushParams> } | undefined,
): void {
  if (saved?.params) Brush.apply(kind, saved.params, saved.id);
}

/** Restores the brush library from the last session. */
export function restoreLibrary(): void {
  const saved = readStored();
  if (!saved) return;
  const presets = presetsIn(saved);
  const favs = favsIn(saved);
  sharedPresets.noteStored(presets);
  sharedFavs.noteStored(favs);
  replaceLibrary(presets, favs);
  const { active } = saved;
  for (const kind of KINDS) restoreActive(kind, active?.[kind]);
  // The library was just read from the store, so it needn't be written.
  hasChanges = false;
}

App.on("brush:changed", storeSoon);
// Store changes that were made right before the page is closed. Not every browser sends all of these events.
document.addEventListener("visibilitychange", () => document.visibilityState === "hidden" && flush());
window.addEventListener("pagehide", flush);
window.addEventListener("beforeunload", flush);
