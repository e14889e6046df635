import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { Inplace } from "../../../model/inplace/api";
import { allLayersIn, isKnown } from "../../../model/project/format/aside";
import { compIn } from "../../../model/project/within";
import { Switch, type SwitchApi, switchData } from "../switch-layer-api";

/** Tolerance in seconds: a picture is already shown this long before its keyframe. */
const KEY_TOLERANCE_S = 1e-6;
/**
 * A switch layer shows one of several pictures, such as mouth shapes. The pictures are the layers of a hidden
 * composition. Layers of these types have no picture and are skipped.
 */
const NON_PICTURE_TYPES = ["audio", "null"];

/**
 * Returns the index of the picture that the last keyframe up to the time `t` selects. Pictures never blend, so the
 * interpolation of the keyframes doesn't matter.
 */
function valueAt(layer: Layer, t: number): unknown {
  if (!Anim.hasKeys(layer, Switch.PROP)) return switchData(layer).index;
  const keys = Anim.sorted(layer, Switch.PROP);
  return (keys.findLast((key) => key.t <= t + KEY_TOLERANCE_S) ?? keys[0]!).v;
}

/**
 * Returns the picture that the user is editing; undefined if this isn't one of the pictures (`kids`) of the switch
 * layer.
 */
function editedKid(layer: Layer, kids: readonly Layer[]): Layer | undefined {
  const { compId } = switchData(layer);
  if (!Inplace.active() || Inplace.st?.childId !== compId || App.project.openId !== compId) return undefined;
  return kids.find(({ id }) => App.state.selection.includes(id));
}

/**
 * Functions that tell between which pictures a switch layer can switch, and which one it shows. The pictures are either
 * image files or the layers of a hidden composition (`inner`). `isPre` tells whether the layer has such a composition.
 */
export const pictures = {
  isPre: (layer) => Boolean(switchData(layer).compId),
  inner: (layer) => (Switch.isPre(layer) ? compIn(layer) : null),

  kids(layer) {
    const inner = Switch.inner(layer);
    // Keyframes select pictures by their index. So pictures whose type this program doesn't know must be counted too.
    const layers = inner ? allLayersIn(inner) : [];
    const isPicture = ({ type, pictureHelper }: Layer) => !pictureHelper && !NON_PICTURE_TYPES.includes(type);
    return layers.filter(isPicture).reverse();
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
    const picture = editedKid(layer, kids) ?? kids[Switch.indexAt(layer, t)];
    return picture && isKnown(picture) ? picture : null;
  },

  setKeyAt(layer, t, index) {
    // `knownPictures` lists the pictures that earlier keyframes have selected. It isn't needed any more when the first
    // keyframe of a layer is added.
    if (!Anim.hasKeys(layer, Switch.PROP)) delete switchData(layer).knownPictures;
    const key = Anim.setKey(layer, Switch.PROP, t, index);
    delete key.deletedPicture;
    Anim.setInterp(key, "hold");
    return key;
  },
} satisfies Partial<SwitchApi>;
