import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Engine } from "../../../engine/playback/api";
import { Anim } from "../../../model/anim/api";
import { refresh, selectedKeys } from "../../../panels/timeline/keys/find";
import { pickKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import type { KeyToolsApi } from "../key-tools-api";
import { same } from "./edits";

interface ShownKey {
  prop: string;
  key: Keyframe;
}

/** Returns the layers in which keyframes are searched: the selected ones, or all if none is selected. */
function searchedLayers(): Layer[] {
  const selected = new Set(App.getSelectedLayers());
  return App.project.layers.filter((layer) => !selected.size || selected.has(layer));
}

/** Returns the keyframes that the timeline shows for the selected layers, or for all layers if none is selected. */
function shownKeys(): ShownKey[] {
  return searchedLayers().flatMap((layer) =>
    Anim.listProps(layer).flatMap(({ prop }) => Anim.sorted(layer, prop).map((key) => ({ prop, key }))),
  );
}

const halfFrame = () => util.timeOfFrame(0.5);
const idsOf = (keys: readonly ShownKey[]) => keys.map(({ key }) => key.id);

function select(ids: string[]): string[] {
  const wanted = new Set(ids);
  pickKeys(ids);
  for (const layer of App.project.layers) {
    if (Object.values(layer.keys).some((keys) => keys.some(({ id }) => wanted.has(id))))
      layer.expanded = true;
  }
  App.emit("keys:selected", { ids: [...ids] });
  refresh();
  return ids;
}

/** Finds keyframes by time and by value. */
export const search = {
  same,
  selectKeys: (ids) => void select([...ids]),

  selectSide(direction) {
    const { time } = App.state;
    return select(idsOf(shownKeys().filter(({ key }) => (key.t - time) * direction > halfFrame())));
  },

  selectSame() {
    const references = selectedKeys();
    if (!references.length) {
      UI.toast("Hãy chọn một keyframe làm mẫu", "warn");
      return [];
    }
    const matches = ({ prop, key }: ShownKey) =>
      references.some((one) => one.prop === prop && same(one.key.v, key.v));
    return select(idsOf(shownKeys().filter(matches)));
  },

  jump(direction) {
    const { time } = App.state;
    const ahead = shownKeys()
      .map(({ key }) => key.t)
      .filter((t) => (t - time) * direction > halfFrame());
    if (!ahead.length) return null;
    const to = ahead.reduce((a, b) => (direction > 0 === a < b ? a : b));
    Engine.seek(to);
    return to;
  },
} satisfies Partial<KeyToolsApi>;
