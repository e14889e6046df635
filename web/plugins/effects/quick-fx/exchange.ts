import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { type EffectPack, type PackedEffect, QuickFx, type QuickFxApi } from "../quick-fx-api";
import { buildPack, fileForm, parsePack, slugify } from "./packs";
import { currentPacks, ready, savePacks } from "./store";

const { h } = util;

async function objectOf(source: File | string | object): Promise<unknown> {
  if (source instanceof File) return JSON.parse(await source.text());
  return typeof source === "string" ? JSON.parse(source) : source;
}

/** A pack takes the place of the one with its id. */
async function add(pack: EffectPack<PackedEffect>): Promise<boolean> {
  await ready();
  return savePacks([...currentPacks().filter((one) => one.packId !== pack.packId), pack]);
}

async function replace(list: EffectPack<PackedEffect>[]): Promise<void> {
  await savePacks(list);
  QuickFx.paint();
}

function choiceOf(effect: PackedEffect): { id: string; box: HTMLInputElement; row: HTMLElement } {
  const box = h("input", { type: "checkbox", checked: true });
  const from = effect.packName ? `  —  ${effect.packName}` : "";
  return { id: effect.id, box, row: h("label", { class: "fx-choice" }, box, effect.name + from) };
}

export const exchanging = {
  parsePack,
  slugify,
  ready,
  currentPacks,

  async importPack(source) {
    try {
      const pack = parsePack(await objectOf(source));
      const kept = await add(pack);
      QuickFx.paint();
      if (kept) UI.toast(`Đã nhập gói "${pack.packName}" (${pack.effects.length} hiệu ứng)`, "ok");
      return pack;
    } catch (error) {
      UI.toast(`Không nhập được gói hiệu ứng: ${reasonOf(error)}`, "error");
      return null;
    }
  },

  async importPacks(packs) {
    for (const one of packs) {
      try {
        await add(parsePack(one));
      } catch (error) {
        console.warn("[Gói hiệu ứng]", error);
      }
    }
    QuickFx.paint();
  },

  exportAllPacks: () => currentPacks().map(fileForm),
  listPacks: () => QuickFx.exportAllPacks(),
  buildPack: (choice) => buildPack(currentPacks(), choice),

  async exportPack(choice) {
    const pack = QuickFx.buildPack(choice);
    if (!pack.effects.length) {
      UI.toast("Chưa chọn hiệu ứng nào để xuất", "warn");
      return null;
    }
    const type = "application/json;charset=utf-8";
    const file = new Blob([JSON.stringify(pack, null, 2)], { type });
    if (!(await util.download(file, `${util.safeName(slugify(pack.packName))}.${App.Formats.fxExt}`)))
      return null;
    UI.toast(`Đã xuất gói "${pack.packName}" (${pack.effects.length} hiệu ứng)`, "ok");
    return pack;
  },

  exportDialog() {
    const packs = currentPacks();
    if (!packs.length) {
      UI.toast("Chưa có gói đã nhập để xuất", "warn");
      return;
    }
    const name = h("input", {
      type: "text",
      class: "f-input wide",
      value: packs[0]!.packName || "Gói hiệu ứng của tôi",
    });
    const choices = packs.flatMap((pack) => pack.effects).map(choiceOf);
    const run = () => {
      const ids = choices.filter(({ box }) => box.checked).map(({ id }) => id);
      void QuickFx.exportPack({ ids, packName: name.value.trim() || "Gói hiệu ứng" });
    };
    UI.dialog({
      title: "Xuất gói hiệu ứng (.kivfx)",
      width: 460,
      content: [
        h("label", { class: "fx-name" }, "Tên gói: ", name),
        h(
          "p",
          { class: "hint" },
          "Chọn hiệu ứng đưa vào gói (các mẫu đã nhập). Mẫu dựng sẵn luôn có trong app, không cần xuất.",
        ),
        h(
          "div",
          { class: "fx-choices" },
          choices.map(({ row }) => row),
        ),
      ],
      buttons: [
        { label: "Hủy" },
        {
          label: "Xuất",
          primary: true,
          run(close) {
            close();
            run();
          },
        },
      ],
    });
    setTimeout(() => {
      name.focus();
      name.select();
    }, 30);
  },

  async pickPack() {
    const [file] = await App.pickFiles("file-import-svlfx", ".kivfx,.svlfx,application/json,.json", false);
    return file ? QuickFx.importPack(file) : null;
  },

  removePack: (packId) => replace(currentPacks().filter((pack) => pack.packId !== packId)),

  removeEffect(id) {
    const rest = currentPacks().map((pack) => ({
      ...pack,
      effects: pack.effects.filter((effect) => effect.id !== id),
    }));
    return replace(rest.filter((pack) => pack.effects.length));
  },
} satisfies Partial<QuickFxApi>;
