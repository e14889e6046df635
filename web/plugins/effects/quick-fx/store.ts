import { answerOf, Database } from "../../../core/database";
import { stored } from "../../../core/stored";
import { UI } from "../../../ui/api";
import type { EffectPack, PackedEffect } from "./api";
import { parsePack } from "./packs";

type Packs = EffectPack<PackedEffect>[];

const STORE = "packs";
const MIRROR = "svl_effect_packs_v1";
/** Stands there while the database has an older list than the mirror. */
const NEWER = "svl_effect_packs_newer";
const LOST = "Không lưu được gói hiệu ứng trên máy này: gói sẽ mất khi đóng ứng dụng. Hãy xuất gói ra tệp.";

const database = new Database("svl-effect-packs", 1, (db) => {
  if (!db.objectStoreNames.contains(STORE)) db.createObjectStore(STORE, { keyPath: "packId" });
});

let packs: Packs = [];
let writing: Promise<unknown> = Promise.resolve();

export const currentPacks = (): Packs => [...packs];

async function write(list: Packs): Promise<boolean> {
  const mirrored = stored.write(MIRROR, list);
  // An older list must not come back from there.
  if (!mirrored) stored.remove(MIRROR);
  try {
    await database.transact([STORE], "readwrite", async (transaction) => {
      const store = transaction.objectStore(STORE);
      await answerOf(store.clear());
      for (const pack of list) store.put(pack);
    });
    stored.remove(NEWER);
    return true;
  } catch (error) {
    console.warn("[Gói hiệu ứng]", error);
    return mirrored && stored.write(NEWER, true);
  }
}

/** The list counts at once. False, and said to the user, when no store has taken it. */
export function savePacks(list: Packs): Promise<boolean> {
  packs = list;
  const written = writing.then(() => write(list));
  writing = written;
  return written.then((ok) => {
    if (!ok) UI.toast(LOST, "error");
    return ok;
  });
}

function mirror(): unknown[] {
  const list = stored.read(MIRROR);
  return Array.isArray(list) ? list : [];
}

/** Earlier versions stored recipes as they came. */
function readable(list: readonly unknown[]): Packs {
  return list.flatMap((one) => {
    try {
      return [parsePack(one)];
    } catch (error) {
      console.warn("[Gói hiệu ứng]", error);
      return [];
    }
  });
}

async function load(): Promise<void> {
  const isNewer = stored.read(NEWER) === true;
  const kept = await database.run<unknown[]>(STORE, "readonly", (store) => store.getAll()).catch(() => []);
  const list = readable(isNewer || !kept.length ? mirror() : kept);
  // What was imported meanwhile stays.
  packs = [...list.filter((one) => !packs.some((own) => own.packId === one.packId)), ...packs];
  if (isNewer) await write(packs);
  else if (packs.length) stored.write(MIRROR, packs);
}

let loading: Promise<void> | null = null;
export const ready = (): Promise<void> => (loading ??= load());
