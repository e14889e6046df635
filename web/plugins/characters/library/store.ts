import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { takingTurns } from "../../../core/turns";
import { UI } from "../../../ui/api";
import { CharLib, type CharLibApi, type LibraryItem } from "../library-api";
import { adoptItem } from "./kinds";
import { libraryStorage } from "./shelf";

const NOT_PERMANENT =
  "Trình duyệt này không cho lưu thư viện: mọi mục sẽ mất khi đóng trang. Hãy xuất thư viện ra tệp .kivlib để giữ lại.";

/** Number of items to read before the panel is updated, so that the first cards appear early. */
const ITEMS_PER_BATCH = 40;

/**
 * Cache of the items by id; null marks records that are no valid items. Drawn characters take megabytes, so reading
 * all items again after each change would take seconds.
 */
const cached = new Map<string, LibraryItem | null>();
/**
 * Number of writes for each item. If the number changes while an item is being read, the read result is out of date.
 */
const writes = new Map<string, number>();
let items: readonly LibraryItem[] = [];
let warned = false;

/** Tells other windows of the browser which items have changed, since all windows share the library. */
const otherWindows = new BroadcastChannel("svl-charlib");

/**
 * Removes an item from the cache after a change. Counting the change in `writes` tells a read that is still running
 * that its result is out of date.
 */
function forget(id: string): void {
  cached.delete(id);
  writes.set(id, (writes.get(id) ?? 0) + 1);
}

otherWindows.addEventListener("message", ({ data }) => {
  forget(data);
  CharLib.refresh().catch((error) => console.warn("[Thư viện]", error));
});

function announceWrite(id: string): void {
  forget(id);
  otherWindows.postMessage(id);
}

const byRank = (a: LibraryItem, b: LibraryItem): number =>
  Number(b.fav) - Number(a.fav) || (b.updated || 0) - (a.updated || 0) || (a.id < b.id ? -1 : 1);

const list = (): LibraryItem[] => [...items];

function publishItems(): void {
  items = [...cached.values()].filter((item) => item !== null).sort(byRank);
  App.emit("charlib:changed", { count: items.length });
}

/** Names of the items that can't be read, by id. A name is empty if it is unknown. */
const damaged = new Map<string, string>();

async function readOne(id: string): Promise<void> {
  const before = writes.get(id);
  const { get, labelOf } = await libraryStorage();
  try {
    const item = adoptItem(await get(id));
    if (writes.get(id) === before) cached.set(id, item);
  } catch (error) {
    // One damaged item must not hide the others. Each refresh tries to read it again.
    console.warn("[Thư viện]", id, error);
    if (!damaged.has(id)) damaged.set(id, (await labelOf?.(id).catch(() => undefined)) ?? "");
  }
}

let reportedCount = 0;

function tellDamaged(): void {
  if (damaged.size === reportedCount) return;
  reportedCount = damaged.size;
  const names = [...damaged.values()].filter(Boolean).map((name) => `“${name}”`);
  const which = names.length ? ` (${names.join(", ")})` : "";
  const text = `${reportedCount} mục của thư viện bị hỏng, không đọc được${which}. Các mục khác vẫn dùng bình thường.`;
  UI.toast(text, "warn");
}

async function put(item: LibraryItem): Promise<void> {
  const { onlyInMemory, put } = await libraryStorage();
  await put(item);
  announceWrite(item.id);
  if (!onlyInMemory || warned) return;
  warned = true;
  UI.toast(NOT_PERMANENT, "warn");
}

/**
 * Changes run one after the other, so that each starts from the result of the previous one. Users may rename an item
 * and mark it as a favourite at nearly the same time.
 */
const inTurn = takingTurns();

const change: CharLibApi["_change"] = (id, fieldsOf) =>
  inTurn(async () => {
    const item = CharLib.get(id);
    const fields = item && fieldsOf(item);
    if (!fields) return null;
    await put({ ...item, ...fields, updated: Date.now() });
    await CharLib.refresh();
    return CharLib.get(id);
  });

export function newItemId(): string {
  const random = Math.random().toString(36).slice(2, 6).padEnd(4, "0");
  return `cl${Date.now().toString(36)}${random}`;
}

/** Stores a new item and shows its card. */
export async function commitItem(item: LibraryItem, message?: string): Promise<LibraryItem> {
  await put(item);
  await CharLib.refresh();
  CharLib.reveal(item.id);
  UI.toast(message ?? `Đã lưu “${item.name}” vào thư viện`, "ok");
  return item;
}

/** Awaits work that a button or command has started. A failure is shown to the user, and the result is null. */
export async function orShowError<T>(
  work: Promise<T>,
  failed = "Không lưu được vào thư viện",
): Promise<T | null> {
  try {
    return await work;
  } catch (error) {
    console.error("[Thư viện]", error);
    UI.toast(`${failed}: ${reasonOf(error)}`, "error");
    return null;
  }
}

export const storing = {
  _db: async () => (await (await libraryStorage()).database?.()) ?? null,
  _put: put,
  list,
  get: (id) => items.find((item) => item.id === id) ?? null,

  async refresh() {
    const ids = new Set(await (await libraryStorage()).ids());
    for (const id of cached.keys()) if (!ids.has(id)) cached.delete(id);
    // Ids contain the time of creation. In reverse order, the newest cards come first.
    const unread = [...ids]
      .filter((id) => !cached.has(id))
      .sort()
      .reverse();
    for (let at = 0; at < unread.length; at += ITEMS_PER_BATCH) {
      await Promise.all(unread.slice(at, at + ITEMS_PER_BATCH).map(readOne));
      if (at + ITEMS_PER_BATCH < unread.length) publishItems();
    }
    publishItems();
    tellDamaged();
    return list();
  },

  remove: (id) =>
    inTurn(async () => {
      await (await libraryStorage()).remove(id);
      announceWrite(id);
      await CharLib.refresh();
    }),

  _change: change,

  async rename(id, name) {
    await change(id, () => (name ? { name } : null));
  },

  setFav: (id, on) => change(id, ({ fav }) => ({ fav: on ?? !fav })),
} satisfies Partial<CharLibApi>;
