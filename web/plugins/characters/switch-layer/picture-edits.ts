import { App } from "../../../core/app";
import { pictureName } from "../../../core/formats";
import type { Layer, MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { Anim } from "../../../model/anim/api";
import { Inplace } from "../../../model/inplace/api";
import { pieceAt, piecesOf } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { timeInside } from "../../../model/project/within";
import { UI } from "../../../ui/api";
import { Switch, switchData } from "../switch-layer-api";
import { natural } from "./names";

const ADD = "Thêm hình";

/** Opens the hidden composition that contains the layer's pictures, runs `work`, and restores the selection. */
function withInnerComp(layer: Layer, work: () => void): void {
  const selection = [...App.state.selection];
  Inplace._run(switchData(layer).compId!, timeInside([layer], App.state.time), null, work);
  App.setSelection(selection);
}

/** Returns the scale at which an image fits into a frame of the size `w` × `h`. Images are never enlarged. */
const scaleToFit = (w: number, h: number, item: MediaItem): number =>
  Math.min(1, (w || 1) / Math.max(1, item.width), (h || 1) / Math.max(1, item.height));

function addItems(layer: Layer, media: readonly MediaItem[]): void {
  const data = switchData(layer);
  const k = scaleToFit(data.w, data.h, media[0]!);
  const sorted = media.toSorted((a, b) => natural(a.name, b.name));
  const isFirst = !data.w || !data.items.length;
  data.items.push(
    ...sorted.map(({ id, name }) => ({ mediaId: id, name: pictureName(name), dx: 0, dy: 0, k })),
  );
  if (!isFirst) return;
  data.w = sorted[0]!.width;
  data.h = sorted[0]!.height;
  for (const item of data.items) item.k = 1;
}

function addKids(layer: Layer, media: readonly MediaItem[]): void {
  const { comp } = Switch.inner(layer)!;
  withInnerComp(layer, () => {
    for (const item of media.toSorted((a, b) => natural(a.name, b.name))) {
      const place = { start: 0, dur: comp.duration, index: 0, select: false };
      const picture = Project.addLayer("image", { mediaId: item.id, name: pictureName(item.name), ...place });
      const scale = 100 * scaleToFit(comp.width, comp.height, item);
      Object.assign(picture, { pos: [comp.width / 2, comp.height / 2], scale: [scale, scale] });
    }
  });
  Switch.syncItems(layer);
}

/**
 * Asks the user for image files and adds them to the pictures between which the layer can switch. This also works if
 * the user opens another composition while the files are imported.
 */
export async function addPictures({ id }: Layer): Promise<void> {
  const files = await App.pickFiles("file-switch-add", "image/png,image/*,.png", true);
  if (!files.length) return;
  const { mark } = App.project;
  const items = await Media.importFiles(files);
  const media = items.filter((item): item is MediaItem => item.kind === "image");
  if (!media.length || App.project.mark !== mark) return;
  const compId = Project.compIdOf(id);
  if (!compId) {
    UI.toast("Không thêm được hình: lớp đổi hình không còn trong dự án", "error");
    return;
  }
  const add = () => {
    const layer = App.getLayer(id)!;
    if (Switch.inner(layer)) addKids(layer, media);
    else for (const piece of piecesOf(layer)) addItems(piece, media);
  };
  App.edit(ADD, () => Project.withComp(compId, add), { change: { structure: true } });
}

/** Deletes an image file from the pictures. Keyframes that showed it show the picture before it. */
function removeItem(layer: Layer, deletedIndex: number): void {
  const data = switchData(layer);
  data.items.splice(deletedIndex, 1);
  const renumbered = (value: number) => (value < deletedIndex ? value : Math.max(0, value - 1));
  for (const key of layer.keys[Switch.PROP] ?? []) key.v = renumbered(Math.round(Number(key.v) || 0));
  data.index = renumbered(data.index || 0);
}

/** Returns the layer with this id. If the layer was cut into several clips, returns the clip at the playhead. */
function clipAtPlayhead(id: string): Layer | null {
  const layer = App.getLayer(id);
  return layer && pieceAt(layer, App.state.time);
}

/**
 * Deletes the picture that the layer shows at the playhead. The layer can no longer switch to it. Other layers with
 * the same pictures continue to show what they showed before.
 */
export function removeShown(id: string): void {
  const layer = clipAtPlayhead(id);
  if (!layer || !Switch.count(layer)) return;
  const index = Switch.indexAt(layer, App.state.time);
  const picture = Switch.kids(layer)[index];
  const mediaAt = (piece: Layer) => switchData(piece).items[index]?.mediaId;
  const sharing = piecesOf(layer).filter((piece) => mediaAt(piece) === mediaAt(layer));
  const remove = () => {
    if (picture) withInnerComp(layer, () => Project.removeLayers([picture.id]));
    else for (const piece of sharing) removeItem(piece, index);
  };
  App.edit("Xóa hình", remove, { change: { structure: true } });
}

/**
 * A layer can switch between several pictures, such as mouth shapes. Selects one of them by its index. If the layer
 * is animated or `keyed` is true, the picture is shown from the playhead on, else for the whole duration.
 */
export function choosePicture(id: string, index: number, keyed: boolean): void {
  const layer = clipAtPlayhead(id);
  if (!layer) return;
  const choose = () => {
    if (keyed || Anim.hasKeys(layer, Switch.PROP)) Switch.setKeyAt(layer, App.state.time, index);
    else Anim.setStatic(layer, Switch.PROP, index);
  };
  const label = `Đổi hình → ${Switch.nameOf(layer, index) || index + 1}`;
  App.edit(label, choose, { change: { source: "prop" } });
}
