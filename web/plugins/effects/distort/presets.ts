import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import type { DistortWarpApi } from "../distort-api";
import { DistortWarp, type WarpPreset } from "../distort-api";
import { ident8, ident18 } from "./geometry";

/** Returns how far a deformation moves a point of the 3 × 3 grid. `amount` is the strength of the deformation. */
type OffsetsOfPoint = (amount: number, column: number, row: number) => [du: number, dv: number];

function preset(id: string, label: string, factor: number, moves: OffsetsOfPoint): WarpPreset {
  const points = Array.from({ length: 9 }, (_, i) => [i % 3, Math.floor(i / 3)] as const);
  return {
    id,
    label,
    offsets: (strength) => points.flatMap(([column, row]) => moves(factor * strength, column, row)),
  };
}

/**
 * Returns a deformation that moves the middle of each side of a layer away from the layer's centre by `side`, and
 * each corner by `corner`, both horizontally and vertically. `amount` scales both distances.
 */
const outward =
  (side: number, corner: number): OffsetsOfPoint =>
  (amount, column, row) => {
    const reach = column !== 1 && row !== 1 ? corner : side;
    return [(column - 1) * reach * amount, (row - 1) * reach * amount];
  };

function arched(amount: number, column: number, row: number): [number, number] {
  if (row === 0) return column === 1 ? [0, -amount] : [(1 - column) * 0.12 * amount, -0.18 * amount];
  return row === 1 && column === 1 ? [0, -0.45 * amount] : [0, 0];
}

function waved(amount: number, column: number, row: number): [number, number] {
  const lift = amount * Math.sin((Math.PI * column) / 2) * (row === 1 ? 0.75 : 1);
  return [0.35 * amount * Math.sin((Math.PI * row) / 2), lift];
}

const PRESETS: readonly WarpPreset[] = [
  preset("flat", "Mặc định", 0, () => [0, 0]),
  preset("arch", "Cong vòm", 0.28, arched),
  preset("wave", "Lượn sóng", 0.22, waved),
  preset("bulge", "Phình", 0.22, outward(1, 0.35)),
  preset("pinch", "Thóp", 0.22, outward(-1, -0.3)),
];

let lastPreset = "flat";
let strengthNow = 70;

/**
 * Returns the deformation that the user has applied last and whose strength can be changed with a slider. Null if there
 * is none ("flat").
 */
export const presetInUse = (): string | null => (lastPreset === "flat" ? null : lastPreset);

/** Values of the properties `distort` and `warp` that leave a layer undeformed. */
const NO_OFFSETS = { distort: ident8, warp: ident18 };

/** Applies the built-in deformations to layers, and resets deformations. */
export const presets = {
  PRESETS,
  lastStrength: () => strengthNow,

  setStrength(percent) {
    strengthNow = util.clamp(percent, 0, 100);
  },

  applyWarpPreset(id, strength, { layer, t = App.state.time, noEdit } = {}) {
    const target = layer ?? App.getSelectedLayer();
    const found = PRESETS.find((one) => one.id === id);
    if (!target || !found || !DistortWarp.isVisual(target)) return undefined;
    const factor = util.clamp(strength ?? strengthNow / 100, 0, 1);
    if (id !== "flat") {
      lastPreset = id;
      strengthNow = Math.round(factor * 100);
    }
    const offsets = found.offsets(factor);
    if (noEdit) {
      Anim.setValue(target, "warp", offsets, t);
      return offsets;
    }
    App.edit(`Uốn lưới: ${found.label}`, () => Anim.setValue(target, "warp", offsets, t), {
      coalesce: `warp-preset:${target.id}:${id}`,
      change: { source: "prop" },
    });
    Renderer.request();
    return offsets;
  },

  reset(which) {
    const layer = App.getSelectedLayer();
    if (!layer || !DistortWarp.isVisual(layer)) return;
    const only = DistortWarp.mode() ?? which;
    const ids = (["distort", "warp"] as const).filter((id) => !only || id === only);
    const name = ids.length > 1 ? "biến dạng & uốn lưới" : only === "warp" ? "uốn lưới" : "biến dạng";
    App.edit(`Đặt lại ${name}`, () => {
      for (const id of ids) {
        Anim.setStatic(layer, id, NO_OFFSETS[id]());
        layer.keys[id] = [];
      }
    });
    Renderer.request();
  },
} satisfies Partial<DistortWarpApi>;
