import { App } from "../../../core/app";
import type { Layer, LayerSize } from "../../../core/records";
import { util } from "../../../core/util";
import { type AttributeClip, attributes } from "../../../model/attributes";

function sizeOf(layer: Layer): LayerSize | undefined {
  try {
    return App.layerType(layer)?.getSize?.(layer, App.state.time) ?? undefined;
  } catch (error) {
    console.error(`[Thuộc tính clip] ${layer.name}:`, error);
    return undefined;
  }
}

/**
 * Whether the attributes were copied from this layer. Different projects can contain the same layer ids, so `mark` is
 * compared too, which identifies the open project.
 */
export const isSource = (layer: Layer, { srcId, mark }: AttributeClip): boolean =>
  mark === App.project.mark && layer.id === srcId;

/**
 * Attributes are copied in groups, and several groups may store their values in the same object, such as `values`.
 * Merges the objects of two groups. If they are no objects, returns the second value.
 */
function mergedRecords(before: unknown, value: unknown): unknown {
  const both = before && value && typeof value === "object" && !Array.isArray(value);
  return both ? { ...before, ...value } : value;
}

/** Copies all attributes of a layer, with their values at the playhead. */
export function takeAttributes(layer: Layer): AttributeClip {
  const { id, start, name, type, keys } = layer;
  const groups = new Set<string>();
  const taken: Record<string, unknown> = { keys, size: sizeOf(layer) };
  attributes.each((group) => {
    const found = group.take(layer);
    if (!found) return;
    groups.add(group.id);
    for (const [name, value] of Object.entries(found))
      Object.assign(taken, { [name]: mergedRecords(taken[name], value) });
  });
  const copied = util.clone(taken) as unknown as AttributeClip;
  return { ...copied, srcId: id, srcStart: start, srcName: name, type, groups, mark: App.project.mark };
}
