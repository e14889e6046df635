import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { Renderer } from "../../../engine/renderer/api";
import { awaitedNames } from "../../../model/awaited-names";
import { commitWorks, History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { isKnown } from "../../../model/project/format/aside";
import { isSwitch, Switch, type SwitchApi, type SwitchCompatItem, switchData } from "../switch-layer-api";
import { type Choice, followPictures, type Picture } from "./follow-pictures";

const round = (value: number) => Math.round(value * 1000) / 1000 || 0;

function stateOf(picture: Layer): { pos: number[]; anchor: number[]; scale: number[] } {
  try {
    return Renderer.layerState(picture, Math.max(0, picture.start || 0));
  } catch {
    return { pos: picture.pos, anchor: picture.anchor, scale: picture.scale };
  }
}

function itemOf(picture: Layer, width: number, height: number): SwitchCompatItem {
  const item = { layerId: picture.id, name: picture.name };
  const { mediaId } = picture.data;
  if (picture.type !== "image" || !Media.get(mediaId)) return item;
  const { pos, anchor, scale } = stateOf(picture);
  const [scaleX, scaleY] = [(scale[0] || 100) / 100, (scale[1] || 100) / 100];
  return {
    ...item,
    mediaId,
    dx: round(pos[0]! - anchor[0]! * scaleX - width / 2),
    dy: round(pos[1]! - anchor[1]! * scaleY - height / 2),
    k: round(Math.abs(scaleX)),
  };
}

const areSame = (one: readonly Picture[], other: readonly Picture[]): boolean =>
  one.length === other.length &&
  one.every(({ id, name }, i) => id === other[i]!.id && name === other[i]!.name);

/** Adapts the keyframes after pictures were added, deleted, moved or renamed. */
function adaptKeyframes(layer: Layer, picturesNow: readonly Layer[]): void {
  const data = switchData(layer);
  const picturesBefore = data.items.map((item) => ({
    id: "layerId" in item ? item.layerId : "",
    name: item.name,
  }));
  const knownBefore = data.knownPictures ?? picturesBefore;
  // Pictures are recognised by the ids of their layers. If such an id is missing, it can't be determined what has
  // changed.
  if (areSame(picturesBefore, picturesNow) || !knownBefore.length || !picturesBefore.every(({ id }) => id))
    return;
  const choiceWithoutKeys: Choice = { v: data.index, deletedPicture: data.deletedPicture };
  const choices = [...(layer.keys[Switch.PROP] ?? []), choiceWithoutKeys];
  data.knownPictures = followPictures(choices, picturesBefore, picturesNow, knownBefore);
  if (areSame(data.knownPictures, picturesNow)) delete data.knownPictures;
  data.index = Number(choiceWithoutKeys.v);
  data.deletedPicture = choiceWithoutKeys.deletedPicture;
  if (!choiceWithoutKeys.deletedPicture) delete data.deletedPicture;
}

/**
 * If a new picture gets the name of a deleted one, keyframes that selected the deleted picture select the new one. Only
 * users may cause this. So the program avoids the names in this list when it names new layers by itself.
 */
awaitedNames.add({
  id: "switch",
  names: () =>
    Project.allLayers()
      .filter(isSwitch)
      .flatMap((layer) => {
        const { items, knownPictures = [] } = switchData(layer);
        const ids = new Set(items.map((item) => "layerId" in item && item.layerId));
        return knownPictures.filter(({ id }) => !ids.has(id)).map(({ name }) => name);
      }),
});

/** Updates the list of the layer's pictures. Returns whether it was outdated. */
function updateItems(layer: Layer): boolean {
  const child = Switch.inner(layer);
  if (!child) return false;
  const { width, height } = child.comp;
  const data = switchData(layer);
  const savedItem = ({ id }: Layer) => data.items.find((item) => "layerId" in item && item.layerId === id);
  const items = Renderer.within({ cur: child }, () =>
    Switch.kids(layer).map(
      (picture) => (!isKnown(picture) && savedItem(picture)) || itemOf(picture, width, height),
    ),
  );
  if (JSON.stringify(items) === JSON.stringify(data.items)) return false;
  data.items = items;
  return true;
}

export const copying = {
  syncItems(layer) {
    if (Switch.inner(layer)) adaptKeyframes(layer, Switch.kids(layer));
    return updateItems(layer);
  },
} satisfies Partial<SwitchApi>;

function syncAll(sync: (layer: Layer) => void): void {
  for (const layer of Project.allLayers().filter(isSwitch)) {
    const comp = Switch.inner(layer)?.comp;
    // The layer can switch between several pictures, which are the layers of a hidden composition. `swOf` marks this
    // composition as hidden. The mark is missing if the composition was copied alone.
    if (comp && comp.id !== App.project.rootId) comp.swOf ??= layer.id;
    sync(layer);
  }
}

/**
 * Layers that can switch between several pictures store a list of the pictures. At the end of each edit, `run` updates
 * this list and the keyframes, as a part of the edit's undo step.
 *
 * `finish` is called before the next edit begins. It updates lists that were already outdated in the loaded file, so
 * that this change doesn't become part of the user's undo step. While another edit is still running (`History.open`),
 * it leaves the work to `run`.
 */
commitWorks.add({
  id: "switch",
  order: 97,
  finish() {
    if (!History.open) syncAll(updateItems);
  },
  run: () => syncAll(Switch.syncItems),
});
