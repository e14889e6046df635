import { answerOf, Database } from "../../../core/database";
import { SharedEntries } from "../../../core/shared-entries";
import { stored } from "../../../core/stored";
import { takingTurns } from "../../../core/turns";
import { UI } from "../../../ui/api";
import type { EffectPack, PackedEffect } from "../quick-fx-api";
import { parsePack } from "./packs";

type Packs = EffectPack<PackedEffect>[];

const STORE = "packs";
const MIRROR = "svl_effect_packs_v1";
/**
 * Effect packs are stored in a database and also in `localStorage`. This key is set in `localStorage` while the
 * database lacks the latest changes.
 */
const MIRROR_IS_NEWER = "svl_effect_packs_newer";
const NOT_STORED_TEXT =
  "Không lưu được gói hiệu ứng trên máy này: gói sẽ mất khi đóng ứng dụng. Hãy xuất gói ra tệp.";

const database = new Database("svl-effect-packs", 1, (db) => {
  if (!db.objectStoreNames.contains(STORE)) db.createObjectStore(STORE, { keyPath: "packId" });
});

let packs: Packs = [];
const shared = new SharedEntries<EffectPack<PackedEffect>>();
const byId = (list: Packs) => new Map(list.map((pack) => [pack.packId, pack]));
const inTurn = takingTurns();

export const currentPacks = (): Packs => [...packs];

/** Writes the effect packs into the database, merged with the packs that other windows have added. */
async function writeAll(): Promise<void> {
  await database.transact([STORE], "readwrite", async (transaction) => {
    const store = transaction.objectStore(STORE);
    const now = byId(validPacks(await answerOf(store.getAll())));
    packs = [...shared.merge(byId(packs), now.size ? now : undefined).values()];
    await answerOf(store.clear());
    for (const pack of packs) store.put(pack);
  });
}

async function write(): Promise<boolean> {
  try {
    await writeAll();
    shared.noteStored(byId(packs));
    stored.remove(MIRROR_IS_NEWER);
    if (!stored.write(MIRROR, packs)) stored.remove(MIRROR);
    return true;
  } catch (error) {
    console.warn("[Gói hiệu ứng]", error);
    if (stored.write(MIRROR, packs)) return stored.write(MIRROR_IS_NEWER, true);
    // Remove the outdated copy of the effect packs, so that it isn't loaded later.
    stored.remove(MIRROR);
    return false;
  }
}

/** Replaces the list of effect packs. Returns false and tells the user if the list could not be stored. */
export async function savePacks(list: Packs): Promise<boolean> {
  packs = list;
  const ok = await inTurn(write);
  if (!ok) UI.toast(NOT_STORED_TEXT, "error");
  return ok;
}

function readMirror(): unknown[] {
  const list = stored.read(MIRROR);
  return Array.isArray(list) ? list : [];
}

/** Returns only the valid ones of the stored effect packs. Earlier versions stored packs without checking them. */
function validPacks(list: readonly unknown[]): Packs {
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
  const isNewer = stored.read(MIRROR_IS_NEWER) === true;
  const kept = await database.run<unknown[]>(STORE, "readonly", (store) => store.getAll()).catch(() => []);
  const inDatabase = validPacks(kept);
  const list = isNewer || !kept.length ? validPacks(readMirror()) : inDatabase;
  // Keep effect packs that the user has imported while this function was loading the stored ones.
  packs = [...list.filter((one) => !packs.some((own) => own.packId === one.packId)), ...packs];
  // The effect packs are stored in the database, with a copy in `localStorage`. If the last write to the database
  // failed, only the copy is up to date. Remember which packs the database contains, so that `write` can add the
  // missing ones.
  shared.noteStored(byId(inDatabase));
  if (isNewer) await write();
  else if (packs.length) stored.write(MIRROR, packs);
}

let loading: Promise<void> | null = null;
export const ready = (): Promise<void> => (loading ??= load());
