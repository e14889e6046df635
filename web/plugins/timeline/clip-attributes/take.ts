import { App } from "../../../core/app";
import type { Layer, LayerSize, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { type AttributeClip, type Clip, type GroupId, type ShapeParts, shapeOf, TRANSFORM } from "./api";

export const hasSound = (layer: Layer) => !!App.layerType(layer)?.hasAudio && !layer.data.freeze;

export function sizeOf(layer: Layer): LayerSize | undefined {
  try {
    return App.layerType(layer)?.getSize?.(layer, App.state.time) ?? undefined;
  } catch (error) {
    console.error(`[Thuộc tính clip] ${layer.name}:`, error);
    return undefined;
  }
}

const isGraded = (layer: Clip): boolean =>
  !!App.Color?.isVisual(layer) &&
  (layer.colorOn === false ||
    App.Color.NAMES.some(
      (name) => Anim.hasKeys(layer, name) || Math.abs(Number(Anim.getStatic(layer, name)) || 0) > 1e-6,
    ));

function groupsOf(layer: Clip): Set<GroupId> {
  const shape = shapeOf(layer);
  const present: [GroupId, unknown][] = [
    ["volume", hasSound(layer)],
    ["masks", layer.masks?.length],
    ["color", isGraded(layer)],
    ["expr", Object.keys(layer.expr ?? {}).length],
    ["fillstroke", shape?.fill || shape?.stroke],
    ["trim", shape?.trim],
    ["paths", shape?.paths?.length],
    ["puppet", layer.puppet?.pins?.length],
  ];
  return new Set([...TRANSFORM, ...present.filter(([, there]) => there).map(([id]) => id)]);
}

function shapeParts(shape: ShapeParts): ShapeParts {
  const { paths, fill, stroke, trim, groups, order, rootName, rootHidden, tf } = shape;
  return { paths: paths ?? [], fill, stroke, trim, groups, order, rootName, rootHidden, tf };
}

const both = (layer: Layer, prop: string): { cur: PropValue; st: PropValue } => ({
  cur: Anim.valueRaw(layer, prop, App.state.time) ?? 0,
  st: Anim.getStatic(layer, prop) ?? 0,
});

/** Everything that can be pasted, as it stands at the playhead. */
export function takeAttributes(layer: Clip): AttributeClip {
  const values = [...TRANSFORM, "volume"].map((prop) => [prop, both(layer, prop)] as const);
  const shape = shapeOf(layer);
  const { id, start, name, type, keys, masks = [], expr = {}, puppet, colorOn } = layer;
  const copied = {
    cur: Object.fromEntries(values.map(([prop, { cur }]) => [prop, cur])),
    st: Object.fromEntries(values.map(([prop, { st }]) => [prop, st])),
    color: Object.fromEntries((App.Color?.NAMES ?? []).map((prop) => [prop, both(layer, prop)])),
    shape: shape && shapeParts(shape),
    ...{ keys, masks, expr, puppet, colorOn },
  };
  const source = { srcId: id, srcStart: start, srcName: name, type };
  return { ...source, ...util.clone(copied), size: sizeOf(layer), groups: groupsOf(layer) };
}
