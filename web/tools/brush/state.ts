import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import { stored } from "../../core/stored";
import { util } from "../../core/util";
import { Brush, type BrushApi, type BrushPreset } from "./api";
import {
  type BrushParams,
  clamp,
  compOp,
  DEFAULTS,
  LIMITS,
  mapPressure,
  norm,
  shiftEff,
} from "./engine/params";
import { tipImage, tipReady } from "./engine/tip-image";

const SHIFT_KEY = "svl.brush.shiftSmooth";
const ERASER_DEFAULTS = { blend: "erase", size: 30 } as const;
const DEFAULT_ORDER = 100;

const MIRRORED = ["size", "opacity", "smooth", "hardness"] as const;
type Mirrored = (typeof MIRRORED)[number];
const isMirrored = (key: string): key is Mirrored => (MIRRORED as readonly string[]).includes(key);

const given = (value: unknown) => value !== undefined && value !== null && value !== "";

/** The settings of brush and eraser. */
export const parameters = {
  DEFAULTS,
  LIMITS,
  /** Default strength of the smoothing while the Shift key is held, from 0 to 100. */
  SHIFT_SMOOTH_DEF: 30,
  /**
   * Size, opacity, smoothing and hardness are also stored in the tool options (`App.state.toolOpts`), which panels can
   * edit directly. This table contains their names in the tool options.
   */
  OPT: {
    brush: { size: "size", opacity: "opacity", smooth: "brushSmooth", hardness: "brushHardness" },
    eraser: {
      size: "eraserSize",
      opacity: "eraserOpacity",
      smooth: "eraserSmooth",
      hardness: "eraserHardness",
    },
  },
  presets: new OrderedList<BrushPreset>("Cọ"),
  cur: { brush: norm(), eraser: norm(ERASER_DEFAULTS) },
  activeId: { brush: "default", eraser: "default" },
  dirty: { brush: false, eraser: false },

  usePressure: false,
  pressureOpacity: false,
  useTilt: false,
  pressureCfg: { sens: 60, min: 22, smooth: 25 },

  norm,
  compOp,
  clone: (params) => util.clone(params),
  tipImage,
  tipReady,

  get(kind) {
    const params: Record<string, unknown> = { ...Brush.cur[kind] };
    for (const key of MIRRORED) {
      const value = App.state.toolOpts[Brush.OPT[kind][key]];
      if (value !== undefined && value !== null) params[key] = Number(value);
    }
    if (kind === "eraser") params.blend = "erase";
    return norm(params);
  },

  set(kind, key, value) {
    Brush.cur[kind][key] = value;
    if (isMirrored(key)) App.state.toolOpts[Brush.OPT[kind][key]] = value;
    Brush.dirty[kind] = true;
    App.emit("brush:changed", { kind, key });
  },

  apply(kind, params, id = "default") {
    const whole: BrushParams = norm(params);
    if (kind === "eraser") whole.blend = "erase";
    Brush.cur[kind] = whole;
    Brush.activeId[kind] = id || "default";
    Brush.dirty[kind] = false;
    for (const key of MIRRORED) App.state.toolOpts[Brush.OPT[kind][key]] = whole[key];
    App.emit("brush:changed", { kind, preset: Brush.activeId[kind], all: true });
  },

  reset: (kind) => Brush.apply(kind, kind === "eraser" ? ERASER_DEFAULTS : {}),
  kindOfTool: () => (App.state.tool === "eraser" ? "eraser" : "brush"),

  mapPressure: (raw, curve = Brush.pressureCfg) => mapPressure(raw, curve),
  shiftEff,

  shiftSmooth() {
    const level = App.state.toolOpts.brushShiftSmooth;
    return given(level) && Number.isFinite(Number(level))
      ? clamp(Number(level), 0, 100)
      : Brush.SHIFT_SMOOTH_DEF;
  },

  setShiftSmooth(level) {
    const whole = clamp(Math.round(Number(level) || 0), 0, 100);
    App.state.toolOpts.brushShiftSmooth = whole;
    stored.write(SHIFT_KEY, whole);
    App.emit("brush:changed", { key: "shiftSmooth" });
  },
} satisfies Partial<BrushApi>;

/** Restores how much the Shift key smooths strokes, as set in the last session. */
export function recallShiftSmooth(): void {
  const level = stored.read(SHIFT_KEY);
  if (given(level) && Number.isFinite(Number(level))) {
    App.state.toolOpts.brushShiftSmooth = clamp(Number(level), 0, 100);
  }
}

App.registerBrush = (def) => {
  if (!def?.id) throw new Error("registerBrush: thiếu id");
  const { id, name, params, order, builtin, kind } = def;
  const preset: BrushPreset = {
    id: String(id),
    name: name || String(id),
    params: norm(params),
    order: order ?? DEFAULT_ORDER,
    builtin: builtin !== false,
    kind: kind ?? (params?.blend === "erase" ? "eraser" : "brush"),
  };
  Brush.presets.add(preset);
  App.emit("brush:presets", { id: preset.id });
  return preset;
};
