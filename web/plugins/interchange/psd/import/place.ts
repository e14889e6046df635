import { App } from "../../../../core/app";
import type { Layer, MediaItem } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Project } from "../../../../model/project/api";
import type { PsdImportOptions } from "../../psd-api";
import { paintedIn } from "./items";

/** Larger documents leave the composition as it is. */
const MOST = 4096;

type Size = Pick<NonNullable<MediaItem["psd"]>, "psdW" | "psdH">;
export type Placing = Pick<PsdImportOptions, "mode" | "resize" | "duration"> & Size;

/** The open composition takes the document's size, where that was asked for, and is long enough. */
function makeRoom({ resize, duration, psdW, psdH }: Placing): void {
  if (resize && psdW <= MOST && psdH <= MOST) Project.setComp({ width: psdW & ~1, height: psdH & ~1 });
  const end = App.state.time + duration;
  if (end > App.project.comp.duration) Project.setComp({ duration: Math.ceil(end) });
}

/** One picture at its place in the document, whose corner lies at `x` and `y`. */
function addPicture(
  item: MediaItem,
  place: { start: number; index: number; x: number; y: number },
  by: Placing,
) {
  const { layerName, left, top, opacity, hidden, flat } = item.psd!;
  const { start, index, x, y } = place;
  const added = Project.addLayer("image", {
    mediaId: item.id,
    start,
    dur: by.duration,
    index,
    select: false,
  });
  return Object.assign(added, {
    name: layerName,
    scale: [100, 100],
    rotation: 0,
    pos: [x + left + item.width / 2, y + top + item.height / 2],
    opacity: Math.round(opacity * 1000) / 10,
    visible: !hidden && !(flat && by.mode === "both"),
  } satisfies Partial<Layer>);
}

const fromBottom = (items: readonly MediaItem[]) => [...items].sort((a, b) => a.psd!.order - b.psd!.order);

/** A row for each layer, the document in the middle of the composition. */
export function placeLayers(items: readonly MediaItem[], by: Placing): void {
  App.edit("Nhập PSD", () => {
    makeRoom(by);
    const { width, height } = App.project.comp;
    const [x, y] = [(width - by.psdW) / 2, (height - by.psdH) / 2];
    // All at one place of the stack: each pushes those below it down.
    const place = { start: App.state.time, index: Project.insertIndex(), x, y };
    for (const item of fromBottom(items)) addPicture(item, place, by);
    App.setSelection([]);
  });
}

/** Rigging is an extra: what it stumbles over must not cost the import. */
function rig(compId: string): string {
  try {
    const report = App.CharRig?.autoRigComp(compId);
    return report?.ok ? App.CharRig!.reportText(report) : "";
  } catch (error) {
    console.warn("[PSD] tự rig lỗi", error);
    return "";
  }
}

/**
 * A new composition of the document's size with a layer that shows it; answers what rigging has to tell, or null when
 * another project was opened in the meantime.
 */
export async function placeComp(
  items: readonly MediaItem[],
  fileName: string,
  by: Placing & { autoRig: boolean },
): Promise<string | null> {
  const { mark } = App.project;
  // Where parts turn is told by their paint, as the sheets may all be of one size.
  const layers = items.map((item) => {
    const { id, psd } = item;
    return { name: psd!.layerName, data: { mediaId: id }, painted: paintedIn(item) };
  });
  if (by.autoRig) await App.CharRig?.study(layers);
  return App.project.mark === mark ? addComp(items, fileName, by) : null;
}

function addComp(items: readonly MediaItem[], fileName: string, by: Placing & { autoRig: boolean }): string {
  return App.edit("Nhập PSD", () => {
    makeRoom(by);
    const { psdW, psdH, duration } = by;
    const name = fileName.replace(/\.ps[db]$/i, "") || "PSD";
    const compId = Project.createComp({ name, width: psdW, height: psdH, duration });
    Project.withComp(compId, () => {
      for (const item of fromBottom(items)) addPicture(item, { start: 0, index: 0, x: 0, y: 0 }, by);
    });
    const report = by.autoRig ? rig(compId) : "";
    const { width, height } = App.project.comp;
    const layer = Project.addLayer("comp", { compId, start: App.state.time, dur: duration, name });
    const scale = util.clamp(Math.min(width / psdW, height / psdH), 0, 1) * 100;
    layer.scale = [scale, scale];
    App.emit("comps:changed");
    return report;
  });
}
