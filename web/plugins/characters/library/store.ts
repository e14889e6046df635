import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { takingTurns } from "../../../core/turns";
import { UI } from "../../../ui/api";
import { CharLib, type CharLibApi, type LibraryItem } from "../library-api";
import { adoptItem } from "./kinds";
import { shelf } from "./shelf";

const PASSING =
  "Trình duyệt này không cho lưu thư viện: mọi mục sẽ mất khi đóng trang. Hãy xuất thư viện ra tệp .kivlib để giữ lại.";

/** So many are read before the panel shows them: the first cards don't wait for the last. */
const AT_ONCE = 40;

/**
 * Every item as it was last read, null for what is none. Drawn characters hold megabytes, and reading all of them
 * again after each change would take seconds.
 */
const read = new Map<string, LibraryItem | null>();
/** Rises with each write of an item: what was being read meanwhile is out of date. */
const writes = new Map<string, number>();
let items: readonly LibraryItem[] = [];
let warned = false;

/** Windows of one browser share the library. */
const others = new BroadcastChannel("svl-charlib");

function forget(id: string): void {
  read.delete(id);
  writes.set(id, (writes.get(id) ?? 0) + 1);
}

others.addEventListener("message", ({ data }) => {
  forget(data);
  CharLib.refresh().catch((error) => console.warn("[Thư viện]", error));
});

function written(id: string): void {
  forget(id);
  others.postMessage(id);
}

const byRank = (a: LibraryItem, b: LibraryItem): number =>
  Number(b.fav) - Number(a.fav) || (b.updated || 0) - (a.updated || 0) || (a.id < b.id ? -1 : 1);

const list = (): LibraryItem[] => [...items];

function show(): void {
  items = [...read.values()].filter((item) => item !== null).sort(byRank);
  App.emit("charlib:changed", { count: items.length });
}

/** Items that can't be read, by what the user may know them by. */
const damaged = new Map<string, string>();

async function readOne(id: string): Promise<void> {
  const before = writes.get(id);
  const { get, labelOf } = await shelf();
  try {
    const item = adoptItem(await get(id));
    if (writes.get(id) === before) read.set(id, item);
  } catch (error) {
    // One damaged item must not hide the others. It is tried again with each refresh.
    console.warn("[Thư viện]", id, error);
    if (!damaged.has(id)) damaged.set(id, (await labelOf?.(id).catch(() => undefined)) ?? "");
  }
}

let told = 0;

function tellDamaged(): void {
  if (damaged.size === told) return;
  told = damaged.size;
  const names = [...damaged.values()].filter(Boolean).map((name) => `“${name}”`);
  const which = names.length ? ` (${names.join(", ")})` : "";
  const text = `${told} mục của thư viện bị hỏng, không đọc được${which}. Các mục khác vẫn dùng bình thường.`;
  UI.toast(text, "warn");
}

async function put(item: LibraryItem): Promise<void> {
  const { passing, put } = await shelf();
  await put(item);
  written(item.id);
  if (!passing || warned) return;
  warned = true;
  UI.toast(PASSING, "warn");
}

/** Each change begins with what the one before has left: a quick hand renames and stars at once. */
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

/** Stores a new item and shows it. */
export async function commitItem(item: LibraryItem, message?: string): Promise<LibraryItem> {
  await put(item);
  await CharLib.refresh();
  CharLib.reveal(item.id);
  UI.toast(message ?? `Đã lưu “${item.name}” vào thư viện`, "ok");
  return item;
}

/** For what a button or a command starts: a failure is told there, and nothing answers. */
export async function orSay<T>(work: Promise<T>, failed = "Không lưu được vào thư viện"): Promise<T | null> {
  try {
    return await work;
  } catch (error) {
    console.error("[Thư viện]", error);
    UI.toast(`${failed}: ${reasonOf(error)}`, "error");
    return null;
  }
}

export const storing = {
  _db: async () => (await (await shelf()).database?.()) ?? null,
  _put: put,
  list,
  get: (id) => items.find((item) => item.id === id) ?? null,

  async refresh() {
    const ids = new Set(await (await shelf()).ids());
    for (const id of read.keys()) if (!ids.has(id)) read.delete(id);
    // Ids tell when an item was made: the newest cards come first.
    const unread = [...ids]
      .filter((id) => !read.has(id))
      .sort()
      .reverse();
    for (let at = 0; at < unread.length; at += AT_ONCE) {
      await Promise.all(unread.slice(at, at + AT_ONCE).map(readOne));
      if (at + AT_ONCE < unread.length) show();
    }
    show();
    tellDamaged();
    return list();
  },

  remove: (id) =>
    inTurn(async () => {
      await (await shelf()).remove(id);
      written(id);
      await CharLib.refresh();
    }),

  _change: change,

  async rename(id, name) {
    await change(id, () => (name ? { name } : null));
  },

  setFav: (id, on) => change(id, ({ fav }) => ({ fav: on ?? !fav })),
} satisfies Partial<CharLibApi>;
