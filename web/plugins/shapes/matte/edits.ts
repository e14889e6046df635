import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import type { RowMatte } from "../../../model/comp";
import type { TrackMatte } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import { Matte, type MatteApi } from "../matte-api";
import { mattesIn, mattesOfRow, showUnused, sourceLayers } from "./sources";

function edit(label: string, work: () => void): void {
  App.edit(label, () => {
    work();
  });
  Renderer.request();
}

const onOtherRow = (target: Layer, source: Layer) =>
  Boolean(target.row && source.row && target.row !== source.row);

/**
 * Makes `source` the matte of `target`, which is then visible only where `source` is. If both lie on different rows
 * of the timeline, the matte applies to the target's whole row. Clips that are added to the row of `source` later
 * then also belong to the matte.
 */
function attach(target: Layer, source: Layer, mode?: string): void {
  if (onOtherRow(target, source)) {
    const before = mattesOfRow(target.row!);
    Tracks.setRowMatte(target.row!, source, { mode });
    showUnused(before);
    return;
  }
  const before = Matte.srcOf(target);
  target.matte = { src: source.id, mode: mode ?? target.matte?.mode ?? "alpha" };
  source.visible = false;
  if (before && before !== source) showUnused([before]);
}

/**
 * Unfolds the section for mattes in the properties panel. Call this before an edit, because the edit rebuilds the
 * panel.
 */
const openSection = () => UI.collapse.set("sec:plugin:matte", false);
const matted = (targets: readonly Layer[]) => targets.filter((layer) => layer.matte);

/**
 * Converts the matte record of an older file. In such a file, `hide` tells whether the layers that serve as the matte
 * are invisible. Now, this is stored in these layers themselves. Returns the number of layers that became invisible.
 */
function applyOldHideField(
  matte: (TrackMatte | RowMatte) & { hide?: unknown },
  sources: readonly Layer[],
): number {
  const wanted = matte.hide !== false;
  delete matte.hide;
  const shown = wanted ? sources.filter((layer) => layer.visible !== false) : [];
  for (const layer of shown) layer.visible = false;
  return shown.length;
}

function migrateComp({ comp, layers }: CompData): number {
  let hidden = 0;
  for (const { matte } of layers) {
    if (!matte || !("hide" in matte)) continue;
    hidden += applyOldHideField(
      matte,
      layers.filter((one) => one.id === matte.src),
    );
  }
  for (const { matte } of Object.values(comp.rows ?? {})) {
    if (!matte || !("hide" in matte)) continue;
    hidden += applyOldHideField(
      matte,
      layers.filter((one) => one.row === matte.row),
    );
  }
  return hidden;
}

export const edits = {
  set(targets, source, { mode, label = "Đặt khuôn (Track Matte)" } = {}) {
    const kept = targets.filter((target) => Matte.can(target, source));
    if (!kept.length) return 0;
    openSection();
    edit(label, () => {
      const rows = new Set<string>();
      for (const target of kept) {
        if (onOtherRow(target, source)) {
          if (rows.has(target.row!)) continue;
          rows.add(target.row!);
        }
        attach(target, source, mode);
      }
    });
    return kept.length;
  },

  quick(targets, { mode } = {}) {
    const pairs = targets
      .map((target) => [target, Matte.below(target)] as const)
      .filter((pair): pair is [Layer, Layer] => Matte.can(...pair));
    if (!pairs.length) return 0;
    openSection();
    edit("Tạo clipping mask", () => {
      for (const [target, source] of pairs) attach(target, source, mode);
    });
    return pairs.length;
  },

  release(targets) {
    const kept = matted(targets);
    if (!kept.length) return 0;
    edit("Bỏ khuôn", () => {
      const before = new Set<Layer>();
      for (const target of kept) {
        for (const source of sourceLayers([target])) before.add(source);
        if (target.row) {
          for (const source of mattesOfRow(target.row)) before.add(source);
          if (Tracks.meta(target.row)?.matte) Tracks.setRowMatte(target.row, null);
        }
        delete target.matte;
      }
      showUnused([...before]);
    });
    return kept.length;
  },

  setProp(targets, key, value, label = "Sửa khuôn") {
    const kept = matted(targets);
    if (!kept.length) return 0;
    edit(label, () => {
      for (const target of kept) {
        const row = target.row && Tracks.meta(target.row)?.matte;
        if (row) {
          row[key] = value;
          for (const { matte } of Tracks.clipsOf(target.row!)) if (matte) matte[key] = value;
        }
        target.matte![key] = value;
      }
    });
    return kept.length;
  },

  setSrcEye(targets, on) {
    const sources = sourceLayers(targets);
    if (!sources.length) return 0;
    edit(on ? "Hiện lớp khuôn" : "Ẩn lớp khuôn", () => {
      for (const source of sources) source.visible = on;
    });
    return sources.length;
  },

  toggleSrcEye: (targets) => Matte.setSrcEye(targets, !sourceLayers(targets)[0]?.visible),

  migrate: (comps = Project.allComps()) => comps.reduce((hidden, comp) => hidden + migrateComp(comp), 0),
} satisfies Partial<MatteApi>;

/** Runtime data of mattes that were shown again because no layer used them any more. */
const shownAgain = new WeakSet<Layer["rt"]>();

/**
 * A matte is normally hidden. It is shown when the last layer that uses it is deleted. Hides the matte again if such a
 * layer has come back, for example because the user has cut and pasted it.
 */
function hideUsedAgain(data: CompData, before: ReadonlySet<Layer>): void {
  for (const source of mattesIn(data)) {
    if (shownAgain.delete(source.rt) && !before.has(source)) source.visible = false;
  }
}

/**
 * Called after each edit. If a layer's matte has been deleted, removes the reference to the matte, so that the layer
 * is completely visible again. `before` contains the mattes of the open composition before the edit. Those that aren't
 * used any more, for example because the last layer that used them was deleted, are shown again. The edit may have
 * moved them to another composition.
 */
export function tidyMattes(before: ReadonlySet<Layer>): void {
  for (const data of Project.allComps()) {
    const { layers } = data;
    const matted = layers.filter((layer) => layer.matte?.src);
    const ids = new Set(matted.length ? layers.map((layer) => layer.id) : []);
    for (const layer of matted) if (!ids.has(layer.matte!.src)) delete layer.matte;
    if (matted.length) hideUsedAgain(data, before);
    const hidden = before.size ? layers.filter((layer) => before.has(layer) && !layer.visible) : [];
    if (hidden.length) showUnused(hidden, data);
    for (const layer of hidden) if (layer.visible) shownAgain.add(layer.rt);
  }
}
