import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import type { ParentingApi } from "../parenting-api";
import { Parenting } from "../parenting-api";

const REFUSED = "Không thể đặt làm cha: ";
const LOOP = `${REFUSED}sẽ tạo vòng lặp (lớp cha là con/cháu của chính nó).`;
const SAME_ROW = `${REFUSED}cùng một hàng.`;
const ROW_LOOP = `${REFUSED}sẽ tạo vòng lặp giữa các hàng.`;
const ALL_LOOPS = `${REFUSED}các lớp đã chọn là cha/ông của lớp đích (sẽ tạo vòng lặp).`;

const isSameId = (a: string | null | undefined, b: string | null | undefined) => (a || null) === (b || null);
const titleOf = (parent: Layer | null) => (parent ? "Gán lớp cha" : "Bỏ lớp cha");

function isInRowOf(child: Layer, parent: Layer | null): boolean {
  return Boolean(child.row && parent?.row === child.row);
}

/**
 * Whether the layer and all clips of its row already have this parent. Parents apply to whole rows, so that clips
 * added later follow too.
 */
function isLinked(child: Layer, parent: Layer | null): boolean {
  if (!isSameId(child.parent, parent?.id)) return false;
  if (!child.row) return true;
  if (!isSameId(Tracks.meta(child.row)?.parent, parent?.row)) return false;
  return Tracks.clipsOf(child.row).every(
    (clip) =>
      isSameId(clip.parent, child.parent) || (parent && App.getLayer(clip.parent)?.row === parent.row),
  );
}

function assign(child: Layer, parent: Layer | null, compensate?: boolean): boolean {
  return child.row
    ? Tracks.setRowParent(child.row, parent, compensate)
    : Project.setParent(child, parent, compensate);
}

function edit<T>(label: string, work: () => T): T {
  return App.edit(label, () => {
    const result = work();
    return result;
  });
}

/**
 * Chooses one layer of each timeline row to get the new parent, and counts the layers for which this isn't possible.
 */
function plan(ids: readonly string[], parent: Layer | null): { work: Layer[]; skipped: number } {
  const rows = new Set<string>();
  const work: Layer[] = [];
  let skipped = 0;
  for (const layer of ids.map((id) => App.getLayer(id))) {
    if (!layer || layer === parent) continue;
    if (!Project.canParent(layer, parent) || isInRowOf(layer, parent)) skipped++;
    else if (!layer.row || !rows.has(layer.row)) {
      work.push(layer);
      if (layer.row) rows.add(layer.row);
    }
  }
  return { work, skipped };
}

function report(parent: Layer | null, done: number, skipped: number): void {
  const what = parent ? `Đã gán cha "${parent.name}" cho ` : "Đã bỏ cha của ";
  const rest = skipped ? ` — bỏ qua ${skipped} lớp (sẽ tạo vòng lặp)` : "";
  UI.toast(`${what}${done} lớp${rest}`, skipped ? "warn" : "ok");
}

export const assigning = {
  set(childId, parentId, compensate) {
    const child = App.getLayer(childId);
    if (!child) return false;
    const parent = App.getLayer(parentId);
    if (parentId && (!parent || isInRowOf(child, parent) || !Project.canParent(child, parent))) {
      UI.toast(isInRowOf(child, parent) && child !== parent ? SAME_ROW : LOOP, "error");
      return false;
    }
    if (isLinked(child, parent)) return false;
    const done = edit(titleOf(parent), () => assign(child, parent, compensate));
    if (!done && parent) UI.toast(ROW_LOOP, "error");
    return done;
  },

  setMany(ids, parentId, compensate) {
    const parent = App.getLayer(parentId);
    if (parentId && !parent) return { done: 0, skipped: 0 };
    const planned = plan(ids, parent);
    const { work } = planned;
    let { skipped } = planned;
    let done = 0;
    if (!work.length) {
      if (skipped) UI.toast(ALL_LOOPS, "error");
      return { done, skipped };
    }
    edit(`${titleOf(parent)} cho ${work.length} lớp`, () => {
      for (const layer of work) {
        // Check again whether `parent` can be the layer's parent. This loop has already changed the parents of other
        // layers, so that two layers could become each other's parents.
        if (
          Project.canParent(layer, parent) &&
          (isLinked(layer, parent) || assign(layer, parent, compensate))
        )
          done++;
        else skipped++;
      }
    });
    if (work.length > 1 || skipped) report(parent, done, skipped);
    return { done, skipped };
  },

  forLayer(layer, parentId, compensate) {
    const { selection } = App.state;
    if (selection.length > 1 && selection.includes(layer.id)) {
      Parenting.setMany(selection, parentId, compensate);
    } else Parenting.set(layer.id, parentId, compensate);
  },
} satisfies Partial<ParentingApi>;

/**
 * Detaches the selected layers from their parent layers, and also the other clips in the same timeline rows. No layer
 * moves or is deleted.
 */
export function unparent(): void {
  const layers = App.getSelectedLayers().filter((layer) => layer.parent);
  const rows = new Set<string>();
  edit("Bỏ lớp cha", () => {
    for (const layer of layers) {
      if (layer.row && rows.has(layer.row)) continue;
      if (layer.row) rows.add(layer.row);
      assign(layer, null);
    }
  });
}
