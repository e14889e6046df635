/*
 * Stores and looks up the masks of a layer in `layer.masks`, and gives the paths of shape layers,
 * in `layer.data.paths`, the same treatment. Both kinds are found by id, and their animated values
 * live under property names built from that id, which `prop` composes. The functions call each
 * other through the shared `Masks` object. `values` turns the raw animated numbers into the ranges
 * that drawing needs.
 */
import { App } from "../../../core/app";
import type { Layer, Matrix } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { ellipse, type FlatPath, rect, vertexCount } from "../../../model/path/bezier";
import { newId } from "../../../model/refs";
import {
  type EditablePath,
  type Mask,
  type MaskField,
  type MaskOptions,
  Masks,
  type MasksApi,
  type MaskValues,
} from "../masks-api";

const FIELDS = [
  ["path", "Đường dẫn"],
  ["feather", "Làm mờ viền"],
  ["opacity", "Độ mờ mask"],
  ["expansion", "Mở rộng"],
] as const;

/**
 * Tells whether a mask affects the picture. Only an explicit `closed: false` makes it open, so a
 * mask without that field counts as closed. A single vertex encloses no area and is ignored.
 */
export const cuts = ({ closed, mode, path }: Mask): boolean =>
  closed !== false && mode !== "none" && vertexCount(path) > 1;

export const list = {
  MODES: [
    ["add", "Cộng (Add)"],
    ["subtract", "Trừ (Subtract)"],
    ["intersect", "Giao (Intersect)"],
    ["none", "Không (None)"],
  ],
  FIELDS,

  list: (layer: Layer | null | undefined): readonly Mask[] => layer?.masks ?? [],

  shapePaths(layer: Layer): readonly EditablePath[] {
    return App.Shape?.isShape(layer) ? ((layer.data["paths"] as EditablePath[] | undefined) ?? []) : [];
  },

  editables: (layer: Layer): readonly EditablePath[] => [...Masks.shapePaths(layer), ...Masks.list(layer)],

  isShapePath: (layer: Layer, path: EditablePath): boolean => Masks.shapePaths(layer).includes(path),

  // Masks are searched before shape paths, so a mask wins if both have the same id.
  find(layer: Layer, id: string | null): EditablePath | null {
    const named = (path: EditablePath) => path.id === id;
    return Masks.list(layer).find(named) ?? Masks.shapePaths(layer).find(named) ?? null;
  },

  prop: ({ id }: Pick<EditablePath, "id">, field: MaskField): string => `mask:${id}:${field}`,

  active: (layer: Layer): boolean => Masks.list(layer).some(cuts),

  // Reads the mask's values at time `t`. Anything that is not a number becomes 0, and a path that
  // is not an array becomes empty. Opacity changes from percent to a fraction: 50 gives 0.5, and
  // 130 is limited to 1. Expansion may stay negative, which shrinks the mask.
  values(layer: Layer, mask: Pick<Mask, "id">, t: number): MaskValues {
    const number = (field: MaskField) => Number(Anim.value(layer, Masks.prop(mask, field), t)) || 0;
    const path = Anim.value(layer, Masks.prop(mask, "path"), t);
    return {
      path: Array.isArray(path) ? path : [],
      feather: Math.max(0, number("feather")),
      opacity: util.clamp(number("opacity") / 100, 0, 1),
      expansion: number("expansion"),
    };
  },

  matrix: (layer: Layer, path: EditablePath, t: number): Matrix =>
    App.Shape?.pathMatrix(layer, path, t) ?? Renderer.worldMatrix(layer, t),

  // The vertices are copied, so later changes to the caller's array don't reach the mask. The
  // returned object is the one stored in the layer, so callers can go on editing it.
  add(layer: Layer, path: FlatPath, { mode = "add", inverted = false, closed }: MaskOptions = {}): Mask {
    layer.masks ??= [];
    const mask: Mask = {
      id: newId("mk"),
      name: `Mặt nạ ${util.nextNumber(layer.masks.map(({ name }) => name))}`,
      mode,
      inverted,
      closed: closed !== false,
      path: [...path],
      feather: 0,
      opacity: 100,
      expansion: 0,
    };
    layer.masks.push(mask);
    return mask;
  },

  addRect: (layer, x0, y0, x1, y1, options) => Masks.add(layer, rect(x0, y0, x1, y1), options),

  addEllipse: (layer, cx, cy, rx, ry, options) => Masks.add(layer, ellipse(cx, cy, rx, ry), options),

  remove(layer: Layer, id: string): void {
    const path = Masks.find(layer, id);
    if (!path) return;
    // Keyframes and expressions are stored on the layer and not in the mask, so they would stay
    // behind if only the mask were removed.
    for (const [field] of FIELDS) {
      delete layer.keys[Masks.prop(path, field)];
      delete layer.expr?.[Masks.prop(path, field)];
    }
    const others = <P extends EditablePath>(paths: readonly P[]) => paths.filter((one) => one !== path);
    if (Masks.isShapePath(layer, path)) layer.data["paths"] = others(Masks.shapePaths(layer));
    else layer.masks = others(Masks.list(layer));
    // A layer without masks has no `masks` field at all, and `add` creates it again when needed.
    if (!layer.masks?.length) delete layer.masks;
    // The selected vertices are indices into the removed path and mean nothing without it.
    if (Masks.state.maskId === id) Object.assign(Masks.state, { maskId: null, sel: [] });
  },
} satisfies Partial<MasksApi>;
