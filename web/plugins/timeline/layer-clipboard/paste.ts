import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { copied } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import type { RefMaps } from "../../../model/refs";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import { LayerClip, type LayerClipApi, type LayerClipboard, type PasteOptions } from "../layer-clipboard-api";
import { nameOf } from "./take";

/** A layer of the open composition that can stand in for one of another composition. */
function namesakeOf(id: string): string | undefined {
  const wanted = App.findLayer(id);
  const same = ({ type, name }: Layer) => type === wanted?.type && name === wanted.name;
  return App.project.layers.find((layer) => layer.id !== id && same(layer))?.id;
}

/** What becomes of references to layers that were not copied along. */
function outsideOf({ compId, mark }: LayerClipboard): RefMaps {
  const { comp } = App.project;
  const known = mark === App.project.mark;
  const same = known && compId === comp.id;
  return {
    layer(id, tie) {
      // In another document the id names a stranger.
      if (!known || tie === "together") return null;
      if (!tie) return same && App.getLayer(id) ? id : null;
      return (!same && tie === "namesake" && namesakeOf(id)) || id;
    },
    // Whatever names the composition that the layers came from means the one that they stand in.
    comp: (id) => (id === compId ? comp.id : id),
  };
}

function wouldLoop(layer: Layer): boolean {
  const shown = hostedComp(layer);
  return shown !== null && Project.compUses(shown, App.project.comp.id);
}

function timeFor({ layers }: LayerClipboard, { original, time }: PasteOptions): number {
  const earliest = Math.min(...layers.map(({ start }) => start));
  return original ? 0 : (time ?? App.state.time) - earliest;
}

/** Ids begin anew in every project: a layer may now show another picture than the one that was copied. */
function warnOfStrangers({ mark, shown }: LayerClipboard): void {
  if (mark === App.project.mark) return;
  const wrong = [...shown].filter(([key, name]) => nameOf(key) !== name).map(([, name]) => `"${name}"`);
  if (!wrong.length) return;
  const text = `Lớp dán từ dự án khác cần ${wrong.join(", ")}, ở đây không có hoặc là tệp khác: hãy kiểm tra hình.`;
  UI.toast(text, "warn");
}

export const pasting = {
  paste(options = {}) {
    const clip = LayerClip.get();
    if (!clip?.layers.length) return [];
    const loops = clip.layers.filter(wouldLoop);
    const sources = clip.layers.filter((layer) => !loops.includes(layer));
    const layers = Project.copyLayers(sources, { outside: outsideOf(clip) });
    if (!layers.length) return [];
    const shift = timeFor(clip, options);
    for (const layer of layers) {
      layer.row = Tracks.newRowId();
      layer.start += shift;
      Anim.shiftKeys(layer, shift);
      // The layers may come from a composition with other frames.
      Project.snapLayerTiming(layer);
    }
    App.project.layers.splice(Project.insertIndex(null, layers), 0, ...layers);
    if (clip.mark === App.project.mark && clip.compId === App.project.openId) copied(sources, layers);
    Tracks.normalize();
    App.setSelection(layers.map(({ id }) => id));
    History.announce({ structure: true });
    if (loops.length) {
      UI.toast(`Bỏ qua lớp comp gây vòng lặp: ${loops.map(({ name }) => name).join(", ")}`, "warn");
    }
    warnOfStrangers(clip);
    return layers;
  },
} satisfies Partial<LayerClipApi>;
