import { App } from "../../../core/app";
import { type Box, union } from "../../../core/box";
import { minus, type Pair } from "../../../core/geometry";
import { reasonOf } from "../../../core/reasons";
import type { CompData, Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { withoutAutoKey } from "../../../model/anim/auto-key";
import { History } from "../../../model/history/api";
import { changesBelow } from "../../../model/layer";
import { currentDestination, placeMoment } from "../../../model/moment";
import { Project } from "../../../model/project/api";
import { hasRole, mainLayerOf, replaceLayers } from "../../../model/project/carriers";
import { leaveCarriers } from "../../../model/project/leaving";
import { removeMovements } from "../../../model/project/movements";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import { Switch, type SwitchApi, switchData } from "../switch-layer-api";
import { tightFrame, withMargin } from "./tight-frame";

export const UNDO_LABEL = "Tạo lớp đổi hình";

function canBePicture(layer: Layer): boolean {
  const { type, data } = layer;
  return type === "drawing" || App.Shape?.isShape(layer) || (type === "image" && Boolean(data.mediaId));
}

/**
 * Returns the selected images and drawings from bottom to top. They become the pictures of a new layer that shows one
 * of them at a time.
 */
const selectedPictures = (): Layer[] =>
  App.project.layers
    .filter((layer) => App.state.selection.includes(layer.id) && canBePicture(layer))
    .reverse();

function frameOf(layer: Layer, t: number): Box | null {
  const corners = Renderer.corners(layer, t);
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  const box = { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
  if (!Object.values(box).every(Number.isFinite)) return null;
  if (layer.type === "image") return box;
  try {
    const tight = tightFrame(layer, box, t);
    const counts = tight && (tight.x1 - tight.x0 > 1 || tight.y1 - tight.y0 > 1);
    return counts ? tight : box;
  } catch {
    return box;
  }
}

function frameAround(sources: readonly Layer[], t: number): Box {
  const { width, height } = App.project.comp;
  const boxes = sources.map((layer) => frameOf(layer, t));
  const all = boxes.reduce((one, other) => union(one, other), null);
  return withMargin(all ?? { x0: 0, y0: 0, x1: width, y1: height });
}

/**
 * Prepares layers as the pictures of a new switch layer, which shows one of them at a time.
 *
 * The layers were moved to a smaller composition, whose corner lies at `x0`, `y0` of the old one. Their positions are
 * converted accordingly.
 */
function arrangePictures(child: CompData, { x0, y0 }: Box, t: number): void {
  const { comp, layers } = child;
  const roots = Renderer.within({ cur: child }, () =>
    layers.filter((layer) => !Renderer.carriersOf(layer, t).length),
  );
  const corner: Pair = [x0, y0];
  for (const layer of roots) {
    layer.pos = minus(layer.pos, corner);
    for (const key of layer.keys.pos ?? []) if (Array.isArray(key.v)) key.v = minus(key.v as Pair, corner);
  }
  const rows = new Set<string | undefined>();
  for (const layer of layers) {
    // An adjustment layer without a size of its own covers its composition. This composition gets smaller later, so
    // store its present size. Otherwise the edge of a picture could stay unadjusted.
    if (changesBelow(layer)) Object.assign(layer.data, { w: comp.width, h: comp.height });
    if (!layer.pictureHelper) layer.visible = true;
    layer.start = Math.min(0, layer.start);
    layer.dur = Math.max(layer.dur, comp.duration - layer.start);
    // The clips now overlap in time, so clips that shared a row need rows of their own.
    if (rows.has(layer.row)) layer.row = Tracks.newRowId(comp);
    rows.add(layer.row);
  }
}

/**
 * Converts the layer that shows the composition into a switch layer that shows the composition's layers one at a
 * time.
 */
function toSwitchLayer(host: Layer, child: CompData, { x0, y0, x1, y1 }: Box): void {
  const [w, h] = [Math.max(1, x1 - x0), Math.max(1, y1 - y0)];
  Object.assign(child.comp, { width: w, height: h, swOf: host.id, name: host.name });
  Object.assign(host, {
    type: "switch",
    data: { w, h, index: 0, compId: child.comp.id, items: [] },
    pos: [x0 + w / 2, y0 + h / 2],
    anchor: [0, 0],
    scale: [100, 100],
    rotation: 0,
    rt: {},
  });
  host.keys[Switch.PROP] = [];
  Project.ensureRt(host);
}

/**
 * A new layer is going to show one of the `sources` at a time. Detaches the sources from their parents and bones
 * first, because the new layer is attached to these instead.
 */
function detachPictures(sources: readonly Layer[], t: number): void {
  const mustDetach = (_: Layer, carrier: Layer) => !sources.includes(carrier);
  withoutAutoKey(() => leaveCarriers(sources, { mustDetach, motion: false, t }));
  for (const layer of sources)
    for (const { id, store } of App.Shape?.groupList(layer) ?? [])
      if (store.bone) App.Skeleton?.detachGroup(layer, id, t);
}

/** Moves the layers `sources` into a new composition. Returns the switch layer that shows one of them at a time. */
function gather(sources: readonly Layer[], frame: Box, t: number): Layer | null {
  const name = `Đổi hình: ${sources[0]!.name}`;
  detachPictures(sources, t);
  const host = Project.precompose([...sources], name, { pictures: true });
  const child = Project.getCompData(host?.data.compId);
  if (!host || !child) return null;
  host.name = name;
  // Pre-composing has also added copies of layers that the pictures need, such as a path that one of them follows. Mark
  // these copies, so that the switch layer doesn't count them as pictures.
  for (const layer of child.layers) if (!sources.includes(layer)) layer.pictureHelper = true;
  arrangePictures(child, frame, t - host.start);
  toSwitchLayer(host, child, frame);
  return host;
}

function createSwitchLayer(sources: Layer[], now: number): Layer | null {
  const main = mainLayerOf(sources, now);
  const t = placeMoment(main);
  const frame = frameAround(sources, t);
  const isPart = hasRole(main);
  const make = () => {
    // The new layer takes over the movements of the body part. If the body part's picture kept them, it would move
    // twice.
    if (isPart) removeMovements(main, t);
    return gather(sources, frame, t);
  };
  return App.edit(UNDO_LABEL, () => {
    const host = replaceLayers(sources, make, t);
    if (!host) return null;
    switchData(host).index = Math.max(0, Switch.kids(host).indexOf(sources[0]!));
    Switch.syncItems(host);
    App.setSelection([host.id]);
    App.emit("comps:changed");
    History.announce({ structure: true });
    return host;
  });
}

/** Waits until drawings and photos are loaded. Their size isn't known before. */
async function untilLoaded(sources: readonly Layer[]): Promise<void> {
  await Promise.allSettled(sources.map((layer) => App.layerType(layer)?.whenReady?.(layer)));
}

export const gathering = {
  async fromSelection() {
    const destination = currentDestination();
    const chosen = selectedPictures();
    if (chosen.length > 1) await untilLoaded(chosen);
    // While the pictures loaded, the user may have undone steps, deleted layers, changed the selection or opened
    // another composition.
    const ids = new Set(chosen.map(({ id }) => id));
    const layers = destination.exists() ? Project.getCompData(destination.compId)!.layers : [];
    const sources = layers.filter(({ id }) => ids.has(id)).reverse();
    if (sources.length < 2) {
      UI.toast(
        "Chọn từ 2 lớp ảnh / lớp vẽ / lớp hình trở lên (Ctrl/Shift để chọn nhiều) rồi chạy lại",
        "warn",
      );
      return null;
    }
    try {
      const layer = destination.edit(UNDO_LABEL, () => createSwitchLayer(sources, destination.time));
      if (layer) {
        UI.toast(
          `Đã tạo lớp đổi hình (${Switch.count(layer)} hình). Bấm ▸ trên timeline để xổ và sửa từng hình; bấm hình trong Thuộc tính để đặt keyframe.`,
          "ok",
        );
      }
      return layer;
    } catch (error) {
      console.error("[Đổi hình]", error);
      UI.toast(`Không tạo được lớp đổi hình: ${reasonOf(error)}`, "error");
      return null;
    } finally {
      Renderer.request();
    }
  },
} satisfies Partial<SwitchApi>;
