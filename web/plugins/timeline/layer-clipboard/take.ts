import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import { rememberPlaces } from "../../../model/project/leaving";
import { rememberRowLinks } from "../../../model/tracks/linked-rows";
import { UI } from "../../../ui/api";
import { LayerClip, type LayerClipApi, type LayerClipboard } from "../layer-clipboard-api";
import { shownBy } from "./shown";

let held: LayerClipboard | null = null;

/**
 * Copies a layer with its own bitmap, so that later painting doesn't change the copy. Other runtime data, such as a
 * video player, are created when the copy is pasted.
 */
function copyForClipboard(source: Layer): Layer {
  const { rt: _, ...fields } = source;
  const copy: Layer = { ...util.clone(fields), rt: {} };
  const type = App.layerType(source);
  if (type?.serialize) {
    Project.ensureRt(copy);
    type.onDuplicate?.(source, copy);
  }
  return copy;
}

const openOnes = (layers: readonly Layer[]): Layer[] =>
  App.project.layers.filter((layer) => layers.includes(layer));

function remove(layers: readonly Layer[]): void {
  const ids = layers.map(({ id }) => id);
  App.edit("Cắt lớp", () => {
    if (!App.Ripple?.editMode() || !App.Ripple.rippleDelete(ids)) Project.removeLayers(ids);
    App.setSelection([]);
  });
}

export const taking = {
  get: () => held,
  has: () => Boolean(held?.layers.length),

  clear() {
    held = null;
  },

  copy(given = App.getSelectedLayers()) {
    const chosen = openOnes(given);
    if (!chosen.length) return 0;
    const layers = Project.withCompanions(chosen, App.project.layers, { copied: true });
    const needed = layers.filter((layer) => !chosen.includes(layer));
    held = {
      compId: App.project.comp.id,
      mark: App.project.mark,
      layers: layers.map(copyForClipboard),
      srcIds: layers.map(({ id }) => id),
      neededIds: new Set(needed.map(({ id }) => id)),
      restorePlace: rememberPlaces(layers),
      linkRows: rememberRowLinks(layers),
      shown: shownBy(layers),
      isCut: false,
    };
    App.clipKind = "layers";
    return chosen.length;
  },

  cut(given = App.getSelectedLayers()) {
    const layers = openOnes(given);
    const free = layers.filter(({ locked }) => !locked);
    const locked = layers.length - free.length;
    if (!free.length) {
      UI.toast(locked ? "Lớp đang chọn bị khóa — mở khóa rồi cắt" : "Chưa chọn lớp để cắt", "warn");
      return 0;
    }
    const count = LayerClip.copy(free);
    held!.isCut = true;
    remove(free);
    if (locked) UI.toast(`Đã bỏ qua ${locked} lớp đang khóa`, "warn");
    return count;
  },
} satisfies Partial<LayerClipApi>;
