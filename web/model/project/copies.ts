import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { remapRefs, renewIds } from "../refs";
import { Tracks } from "../tracks/api";
import { Project, type ProjectApi } from "./api";
import { changedStructure } from "./layers";
import { offsetAt } from "./timing";

function insertAt(layer: Layer, copy: Layer): void {
  const all = App.project.layers;
  all.splice(Math.max(0, all.indexOf(layer)), 0, copy);
}

/** Makes the clip cover the frames from `from` to `to`, over the same stretch of its source as before. */
function cover(layer: Layer, from: number, to: number): void {
  const { timeOfFrame } = App.util;
  const start = timeOfFrame(from);
  layer.srcOffset = offsetAt(layer, start);
  layer.start = start;
  layer.dur = timeOfFrame(to - from);
}

/** Both parts count as having stayed on their row, so that neither is renamed there. */
function carryMarks(first: Layer, second: Layer): void {
  second.row = first.row;
  if (first.rt.show) second.rt.show = App.util.clone(first.rt.show);
  second.rt.lastRow = first.row;
  first.rt.lastRow ??= first.row;
}

/** Copies of layers. */
export const copies = {
  _cloneLayer(source: Layer): Layer {
    const { rt: _, row: __, ...fields } = source;
    const copy: Layer = { ...App.util.clone(fields), id: Project.allocLayerId(), rt: {} };
    renewIds([copy]);
    remapRefs([copy], { layer: (id) => (id === source.id ? copy.id : id) });
    Project.ensureRt(copy);
    App.layerType(source)?.onDuplicate?.(source, copy);
    return copy;
  },

  duplicate(layer: Layer): Layer {
    const copy = Project._cloneLayer(layer);
    insertAt(layer, copy);
    Tracks.moveToNewRow([copy], layer.row ?? null);
    App.setSelection([copy.id]);
    changedStructure();
    return copy;
  },

  split(layer: Layer, time: number, options: { newRow?: boolean; shallow?: boolean } = {}): Layer | null {
    const cut = App.util.frameOf(time);
    const from = App.util.frameOf(layer.start);
    const to = App.util.frameOf(Project.layerEnd(layer));
    if (cut <= from || cut >= to) return null;
    const second = Project._cloneLayer(layer);
    cover(second, cut, to);
    cover(layer, from, cut);
    second.fadeIn = 0;
    layer.fadeOut = 0;
    carryMarks(layer, second);
    insertAt(layer, second);
    if (options.newRow) Tracks.moveToNewRow([second], layer.row ?? null);
    else Tracks.normalize();
    App.setSelection([second.id]);
    changedStructure();
    return second;
  },
} satisfies Partial<ProjectApi>;
