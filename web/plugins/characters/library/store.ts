import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { UI } from "../../../ui/api";
import { CharLib, type CharLibApi, type LibraryItem } from "../library-api";
import { adoptItem } from "./kinds";
import { shelf } from "./shelf";

const PASSING =
  "Trình duyệt này không cho lưu thư viện: mọi mục sẽ mất khi đóng trang. Hãy xuất thư viện ra tệp .kivlib để giữ lại.";

let items: readonly LibraryItem[] = [];
let readings = 0;
let warned = false;

const byRank = (a: LibraryItem, b: LibraryItem): number =>
  Number(b.fav) - Number(a.fav) || (b.updated || 0) - (a.updated || 0);

async function put(item: LibraryItem): Promise<void> {
  const { passing, put } = await shelf();
  await put(item);
  if (!passing || warned) return;
  warned = true;
  UI.toast(PASSING, "warn");
}

async function change(item: LibraryItem, fields: Partial<LibraryItem>): Promise<void> {
  await put({ ...item, ...fields, updated: Date.now() });
  await CharLib.refresh();
}

export function newItemId(): string {
  const random = Math.random().toString(36).slice(2, 6).padEnd(4, "0");
  return `cl${Date.now().toString(36)}${random}`;
}

/** Stores a new item and shows it. */
export async function commitItem(item: LibraryItem, message?: string): Promise<LibraryItem> {
  await put(item);
  await CharLib.refresh();
  UI.activatePanel("charlib");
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

const list = (): LibraryItem[] => [...items];

export const storing = {
  _put: put,
  list,
  get: (id) => items.find((item) => item.id === id) ?? null,

  async refresh() {
    const reading = ++readings;
    const stored = (await (await shelf()).all()).flatMap((raw) => adoptItem(raw) ?? []);
    // A later reading knows more, even when it was faster.
    if (reading === readings) {
      items = stored.sort(byRank);
      App.emit("charlib:changed", { count: items.length });
    }
    return list();
  },

  async remove(id) {
    await (await shelf()).remove(id);
    await CharLib.refresh();
  },

  async rename(id, name) {
    const item = CharLib.get(id);
    if (item && name) await change(item, { name });
  },

  async setFav(id, on) {
    const item = CharLib.get(id);
    if (!item) return null;
    await change(item, { fav: on ?? !item.fav });
    return CharLib.get(id);
  },
} satisfies Partial<CharLibApi>;
