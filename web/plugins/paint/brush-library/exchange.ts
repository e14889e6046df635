import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { util } from "../../../core/util";
import { Brush } from "../../../tools/brush/api";
import { UI } from "../../../ui/api";
import {
  BrushLib,
  type BrushLibApi,
  type PresetEntry,
  type SavedPreset,
  type UserPreset,
} from "../brush-library-api";
import { addPreset, kindOf, toSaved } from "./presets";
import { storeSoon } from "./store";

const FORMAT = "vqbrush";

type FilePreset = Pick<SavedPreset, "id" | "name" | "params"> & { kind: unknown };

/** Reads brush presets from a file. Files may be damaged, so ids and names that aren't text are ignored. */
function presetsIn(list: readonly unknown[]): FilePreset[] {
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  return (list as readonly (Partial<FilePreset> | null)[]).flatMap((one) =>
    one?.params ? [{ id: text(one.id), name: text(one.name), kind: one.kind, params: one.params }] : [],
  );
}

/**
 * Returns the preset of the library that has the same parameters as the given one, if its id or name is the same too.
 * The library may have added a number to the name. With `anyName`, id and name may differ, because the user may have
 * renamed the preset.
 */
function equalPreset({ id, name, params }: FilePreset, anyName: boolean): PresetEntry | undefined {
  const isNumbered = (full: string) =>
    full.startsWith(`${name} `) && /^\d+$/.test(full.slice(name.length + 1));
  // `norm` returns the parameters in a fixed order, so equal parameters give equal JSON.
  const text = JSON.stringify(params);
  const equalPresets = BrushLib.all()
    .filter((one) => (anyName && !one.builtin) || one.id === id || one.name === name || isNumbered(one.name))
    .filter((one) => JSON.stringify(Brush.norm(one.params)) === text);
  return (
    equalPresets.find((one) => one.id === id) ??
    equalPresets.find((one) => one.name === name) ??
    equalPresets[0]
  );
}

/**
 * Adds missing presets to the brush library. Returns how many were added, and the id under which each given preset is
 * now available.
 */
function addAll(list: readonly FilePreset[], source: UserPreset["source"]) {
  const ids = new Map<string, string>();
  let added = 0;
  for (const given of list) {
    const params = Brush.norm(given.params);
    const name = given.name || "Preset nhập";
    const known = equalPreset({ ...given, name, params }, source === "project");
    const kind = given.kind === "brush" || given.kind === "eraser" ? given.kind : kindOf(params);
    const id = known?.id ?? addPreset({ id: given.id, name, kind, params, source });
    if (given.id) ids.set(given.id, id);
    if (known) continue;
    added++;
    if (params.tip.data) Brush.tipImage(params.tip.data);
  }
  if (added) {
    storeSoon();
    App.emit("brush:presets", { imported: added });
  }
  return { added, ids };
}

export const exchanging = {
  exportData(ids) {
    const chosen = BrushLib.all().filter((preset) => !ids || ids.includes(preset.id));
    return { format: FORMAT, version: 1, app: App.version, presets: chosen.map(toSaved) };
  },

  exportFile(ids) {
    const data = BrushLib.exportData(ids);
    const name = ids?.length === 1 ? util.safeName(data.presets[0]?.name || "preset") : "bo-co-ve";
    const file = new Blob([JSON.stringify(data, null, 1)], { type: "application/json" });
    util.download(file, `${name}.vqbrush`).catch((error) => {
      UI.toast(`Không xuất được preset cọ: ${reasonOf(error)}`, "error");
    });
    return data;
  },

  importData(data) {
    const { format, presets } = (data ?? {}) as { format?: unknown; presets?: unknown };
    if (format !== FORMAT || !Array.isArray(presets)) throw new Error("Tệp không phải .vqbrush");
    return addAll(presetsIn(presets), "import").added;
  },

  async importFile(file) {
    const text = await file.text().catch(() => {
      throw new Error("Không đọc được tệp");
    });
    return BrushLib.importData(JSON.parse(text));
  },

  projectExport() {
    const used = Object.values(BrushLib.used);
    return used.length ? used.map(toSaved) : undefined;
  },

  projectImport(list) {
    BrushLib.used = {};
    const projectPresets = presetsIn(Array.isArray(list) ? list : []);
    const { added, ids } = addAll(projectPresets, "project");
    for (const { id } of projectPresets) {
      const preset = BrushLib.get(ids.get(id) ?? id);
      if (preset) BrushLib.used[preset.id] = toSaved(preset);
    }
    if (added) UI.toast(`Dự án có ${added} preset cọ mới → đã thêm vào bảng "Cọ vẽ"`);
    return added;
  },
} satisfies Partial<BrushLibApi>;
