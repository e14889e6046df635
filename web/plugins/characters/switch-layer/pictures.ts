import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { Inplace } from "../../../model/inplace/api";
import { Project } from "../../../model/project/api";
import { compIn } from "../../../model/project/within";
import { isSwitch, Switch, type SwitchApi, switchData } from "../switch-layer-api";

/** As close before a key, its picture is shown already. */
const REACH = 1e-6;
/** They belong to the pictures but are none. */
const NO_PICTURES = ["audio", "null"];

/** The value that holds at a time, whatever interpolation the keys have. */
function valueAt(layer: Layer, t: number): unknown {
  if (!Anim.hasKeys(layer, Switch.PROP)) return switchData(layer).index;
  const keys = Anim.sorted(layer, Switch.PROP);
  return (keys.findLast((key) => key.t <= t + REACH) ?? keys[0]!).v;
}

/** The picture that the user is working on inside the layer. */
function editedKid(layer: Layer, kids: readonly Layer[]): Layer | undefined {
  const { compId } = switchData(layer);
  if (!Inplace.active() || Inplace.st?.childId !== compId || App.project.openId !== compId) return undefined;
  return kids.find(({ id }) => App.state.selection.includes(id));
}

/** Which pictures a switch layer has, and which one it shows. */
export const pictures = {
  isPre: (layer) => Boolean(switchData(layer).compId),
  inner: (layer) => (Switch.isPre(layer) ? compIn(layer) : null),

  kids(layer) {
    const layers = Switch.inner(layer)?.layers ?? [];
    return layers.filter(({ type }) => !NO_PICTURES.includes(type)).reverse();
  },

  count: (layer) => (Switch.isPre(layer) ? Switch.kids(layer) : (switchData(layer).items ?? [])).length,

  nameOf: (layer, index) =>
    (Switch.isPre(layer) ? Switch.kids(layer) : switchData(layer).items)[index]?.name ?? "",

  indexAt(layer, t) {
    const index = Math.round(Number(valueAt(layer, t)) || 0);
    return util.clamp(index, 0, Math.max(0, Switch.count(layer) - 1));
  },

  shownKid(layer, t) {
    const kids = Switch.kids(layer);
    return editedKid(layer, kids) ?? kids[Switch.indexAt(layer, t)] ?? null;
  },

  setKeyAt(layer, t, index) {
    const key = Anim.setKey(layer, Switch.PROP, t, index);
    Anim.setInterp(key, "hold");
    return key;
  },

  sharing(layer) {
    const { compId } = switchData(layer);
    if (!compId) return [layer];
    return Project.allLayers().filter((one) => isSwitch(one) && switchData(one).compId === compId);
  },
} satisfies Partial<SwitchApi>;
