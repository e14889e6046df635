import { App } from "../../../core/app";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { Brush, type BrushKind, type BrushParams } from "../../../tools/brush/api";
import { UI } from "../../../ui/api";
import { BrushLib, type SavedPreset, type UserPreset } from "../brush-library-api";

const KEY = "svl.brush.v1";
const SOON = 150;
const KINDS = ["brush", "eraser"] as const;
const FULL =
  "Bộ nhớ của trình duyệt đã đầy: preset cọ không được lưu lại. Hãy xuất chúng ra tệp .vqbrush để khỏi mất.";

interface Store {
  user?: Partial<UserPreset>[];
  favs?: Record<string, 1>;
  active?: Partial<Record<BrushKind, { id?: string; params?: Partial<BrushParams> }>>;
}

let waiting = false;
let told = false;

function write(): void {
  const active = (kind: BrushKind) => ({ id: Brush.activeId[kind], params: Brush.get(kind) });
  const user = BrushLib.user.map(({ id, name, params, kind, created }) => ({
    id,
    name,
    params,
    kind,
    created,
  }));
  const value = {
    version: 1,
    user,
    favs: BrushLib.favs,
    active: { brush: active("brush"), eraser: active("eraser") },
  };
  if (stored.write(KEY, value) || told) return;
  told = true;
  UI.toast(FULL, "warn");
}

/** Only what has changed: another window may have stored more since. */
export function flush(): void {
  if (!waiting) return;
  waiting = false;
  write();
}

const later = util.debounce(flush, SOON);
export function storeSoon(): void {
  waiting = true;
  later();
}

function recallActive(
  kind: BrushKind,
  saved: { id?: string; params?: Partial<BrushParams> } | undefined,
): void {
  if (saved?.params) Brush.apply(kind, saved.params, saved.id);
}

/** What the last session left. An unreadable store counts as none. */
export function recall(): void {
  const saved = stored.read(KEY);
  if (typeof saved !== "object" || saved === null) return;
  const { user, favs, active } = saved as Store;
  const readable = (
    preset: Partial<UserPreset> | null,
  ): preset is Partial<UserPreset> & Pick<SavedPreset, "id"> =>
    typeof preset?.id === "string" && preset.id !== "";
  BrushLib.user = (Array.isArray(user) ? user : [])
    .filter(readable)
    .map(({ id, name, params, kind, created }) => ({
      id,
      name: name || id,
      params: Brush.norm(params),
      kind: kind === "eraser" ? kind : "brush",
      builtin: false,
      created: Number(created) || 0,
    }));
  BrushLib.favs = typeof favs === "object" && favs !== null ? favs : {};
  for (const kind of KINDS) recallActive(kind, active?.[kind]);
  // It stands there already.
  waiting = false;
}

App.on("brush:changed", storeSoon);
// A change just before the page goes must not be lost.
document.addEventListener("visibilitychange", () => document.visibilityState === "hidden" && flush());
window.addEventListener("pagehide", flush);
window.addEventListener("beforeunload", flush);
