import { Anim, accessors } from "../../../../model/anim/api";
import { Skeleton } from "../../skeleton-api";
import { chosenBones, isSkel } from "./find";
import { dataOf } from "./joints";
import { propOf } from "./pose";
import { BONE_BY_ID } from "./tables";

const PREFIX = propOf("");
const boneOf = (prop: string): string => prop.slice(PREFIX.length);
const labelOf = (prop: string): string => `Xoay › ${BONE_BY_ID[boneOf(prop)]?.label ?? boneOf(prop)}`;

/** Access to the rotation of each bone as an animatable property. */
accessors.add({
  id: "bone",
  dim: 1,
  match: (prop) => prop.startsWith(PREFIX),

  get(layer, prop) {
    const value = dataOf(layer)?.rot?.[boneOf(prop)];
    return typeof value === "number" ? value : 0;
  },

  set(layer, prop, value) {
    layer.data ??= {};
    const data = dataOf(layer);
    data.rot = { ...data.rot, [boneOf(prop)]: typeof value === "number" ? value : 0 };
  },

  label: (_layer, prop) => labelOf(prop),

  list(layer, all) {
    if (!isSkel(layer)) return [];
    const chosen = chosenBones(layer);
    const shown = Skeleton.onBones(layer).filter(({ id }) => {
      const turned = Math.abs(Number(Anim.getStatic(layer, propOf(id)))) > 1e-9;
      return all || turned || Anim.hasKeys(layer, propOf(id)) || chosen.includes(id);
    });
    return shown.map(({ id }) => ({ prop: propOf(id), label: labelOf(propOf(id)) }));
  },
});
