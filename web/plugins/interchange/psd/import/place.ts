import { App } from "../../../../core/app";
import type { Layer, MediaItem } from "../../../../core/records";
import { util } from "../../../../core/util";
import type { Destination } from "../../../../model/moment";
import { Project } from "../../../../model/project/api";
import { dragsEnded } from "../../../../ui/drag";
import type { PsdImportOptions } from "../../psd-api";
import { paintedIn } from "./items";

/** Maximum width and height in pixels of an imported document that can change the size of the composition. */
const MAX_COMP_SIDE_PX = 4096;

type Size = Pick<NonNullable<MediaItem["psd"]>, "psdW" | "psdH">;
export type Placing = Pick<PsdImportOptions, "mode" | "resize" | "duration"> &
  Size & {
    /** The composition and time at which the user started the import. The layers are added there. */
    destination: Destination;
  };

/**
 * Gives the open composition the size of the imported document if the user chose so, and makes the composition long
 * enough for the new clips.
 */
function fitComposition({ resize, duration, psdW, psdH }: Placing): void {
  if (resize && psdW <= MAX_COMP_SIDE_PX && psdH <= MAX_COMP_SIDE_PX)
    Project.setComp({ width: psdW & ~1, height: psdH & ~1 });
  const end = App.state.time + duration;
  if (end > App.project.comp.duration) Project.setComp({ duration: Math.ceil(end) });
}

/**
 * Adds one picture of an imported PSD document to the open composition, as a layer. `x` and `y`: place of the
 * document's upper left corner in the composition. `options`: what the user chose for the import.
 */
function addPicture(
  item: MediaItem,
  place: { start: number; index: number; x: number; y: number },
  options: Placing,
) {
  const { layerName, left, top, opacity, hidden, flat } = item.psd!;
  const { start, index, x, y } = place;
  const added = Project.addLayer("image", {
    mediaId: item.id,
    start,
    dur: options.duration,
    index,
    select: false,
  });
  return Object.assign(added, {
    name: layerName,
    scale: [100, 100],
    rotation: 0,
    pos: [x + left + item.width / 2, y + top + item.height / 2],
    opacity: Math.round(opacity * 1000) / 10,
    visible: !hidden && !(flat && options.mode === "both"),
  } satisfies Partial<Layer>);
}

const fromBottom = (items: readonly MediaItem[]) => [...items].sort((a, b) => a.psd!.order - b.psd!.order);

/**
 * Adds a timeline row for each layer of the imported document. The document is centred in the composition. Returns
 * false if the composition no longer exists.
 */
export function placeLayers(items: readonly MediaItem[], options: Placing): boolean {
  const isPlaced = options.destination.edit("Nhập PSD", () => {
    fitComposition(options);
    const { width, height } = App.project.comp;
    const [x, y] = [(width - options.psdW) / 2, (height - options.psdH) / 2];
    // Each picture is inserted at the same index, above the previous ones. Therefore the lowest picture is added
    // first.
    const place = { start: App.state.time, index: Project.insertIndex(), x, y };
    for (const item of fromBottom(items)) addPicture(item, place, options);
    App.setSelection([]);
    return true;
  });
  return Boolean(isPlaced);
}

/**
 * Creates a skeleton for the imported character, and returns a report for the user. A failure here must not make the
 * import fail.
 */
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
 * Creates a composition of the imported document's size, and a layer that shows it in the composition `destination`.
 * Returns the report on automatic rigging, or null if `destination` no longer exists.
 */
export async function placeComp(
  items: readonly MediaItem[],
  fileName: string,
  options: Placing & { autoRig: boolean },
): Promise<string | null> {
  // The painted pixels tell where a body part is, because all layers may have the size of the whole document.
  const layers = items.map((item) => {
    const { id, psd } = item;
    return { name: psd!.layerName, data: { mediaId: id }, painted: paintedIn(item) };
  });
  if (options.autoRig) await App.CharRig?.study(layers);
  await dragsEnded();
  return addComp(items, fileName, options);
}

function addComp(
  items: readonly MediaItem[],
  fileName: string,
  options: Placing & { autoRig: boolean },
): string | null {
  return options.destination.edit("Nhập PSD", () => {
    fitComposition(options);
    const { psdW, psdH, duration } = options;
    const name = fileName.replace(/\.ps[db]$/i, "") || "PSD";
    const compId = Project.createComp({ name, width: psdW, height: psdH, duration });
    Project.withComp(compId, () => {
      for (const item of fromBottom(items)) addPicture(item, { start: 0, index: 0, x: 0, y: 0 }, options);
    });
    const report = options.autoRig ? rig(compId) : "";
    const { width, height } = App.project.comp;
    const layer = Project.addLayer("comp", { compId, start: App.state.time, dur: duration, name });
    const scale = util.clamp(Math.min(width / psdW, height / psdH), 0, 1) * 100;
    layer.scale = [scale, scale];
    App.emit("comps:changed");
    return report;
  });
}
