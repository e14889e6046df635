/*
 * Brings effect packs in from files, keeps them in the store and writes them out again. An import
 * is parsed, merged into the stored list by `addPack` and followed by a repaint; a removal saves a
 * filtered list through `replace`. Several methods call one another through `QuickFx`, so they
 * work once `exchanging` has been assigned to that object.
 */
import { UI } from "../../../ui/api";
import { type EffectPack, type PackedEffect, QuickFx, type QuickFxApi } from "../quick-fx-api";
import { buildPack, fileForm, packs, parsePack } from "./packs";
import { currentPacks, ready, savePacks } from "./store";

/** Adds an effect pack. It replaces an earlier version of the same pack. Returns false if it couldn't be stored. */
async function addPack(given: EffectPack<PackedEffect>): Promise<boolean> {
  // The saved list is built from `currentPacks`, so the store has to be ready before that is read.
  await ready();
  const present = currentPacks();
  const stored = present.flatMap(({ effects }) => effects);
  const packId = packs.idToStore(given.packId, given.effects, stored);
  // Effect ids begin with the pack id, so a changed `packId` means parsing again to rebuild them.
  const pack = parsePack({ ...given, packId });
  return savePacks([...present.filter((one) => one.packId !== packId), pack]);
}

async function replace(list: EffectPack<PackedEffect>[]): Promise<void> {
  await savePacks(list);
  QuickFx.paint();
}

export const exchanging = {
  parsePack,
  slugify: packs.slugify,
  ready,
  currentPacks,

  importPack: (source) =>
    packs.load(source, async (document) => {
      const pack = parsePack(document);
      const kept = await addPack(pack);
      QuickFx.paint();
      // Success is announced after the pack was stored; the list is repainted either way.
      if (kept) packs.loaded(pack, pack.effects.length);
      return pack;
    }),

  async importPacks(list) {
    // One at a time, because each `addPack` saves a list that must contain the packs added before
    // it.
    for (const one of list) {
      try {
        await addPack(parsePack(one));
      } catch (error) {
        console.warn("[Gói hiệu ứng]", error);
      }
    }
    QuickFx.paint();
  },

  exportAllPacks: () => currentPacks().map(fileForm),
  listPacks: () => QuickFx.exportAllPacks(),
  buildPack: (choice) => buildPack(currentPacks(), choice),

  exportPack(choice) {
    const pack = QuickFx.buildPack(choice);
    return packs.save(pack, pack.effects.length);
  },

  exportDialog() {
    const present = currentPacks();
    if (!present.length) {
      UI.toast("Chưa có gói đã nhập để xuất", "warn");
      return;
    }
    packs.choose(
      present.flatMap((pack) => pack.effects),
      "Chọn hiệu ứng đưa vào gói (các mẫu đã nhập). Mẫu dựng sẵn luôn có trong app, không cần xuất.",
      (choice) => void QuickFx.exportPack(choice),
      present[0]!.packName || undefined,
    );
  },

  pickPack: () => packs.pick((file) => QuickFx.importPack(file)),

  removePack: (packId) => replace(currentPacks().filter((pack) => pack.packId !== packId)),

  removeEffect(id) {
    const rest = currentPacks().map((pack) => ({
      ...pack,
      effects: pack.effects.filter((effect) => effect.id !== id),
    }));
    // A pack goes with its last effect.
    return replace(rest.filter((pack) => pack.effects.length));
  },
} satisfies Partial<QuickFxApi>;
