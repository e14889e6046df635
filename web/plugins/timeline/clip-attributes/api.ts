import { App } from "../../../core/app";
import type { Keyframe, Layer, LayerSize, PropValue } from "../../../core/records";
import type { LayerExpression } from "../../../model/anim/api";
import type { Mask } from "../../shapes/masks/api";

/** What can be copied from one clip to others, in the order of the dialog. */
export const GROUPS = [
  { id: "pos", label: "Vị trí" },
  { id: "scale", label: "Tỷ lệ" },
  { id: "rotation", label: "Xoay" },
  { id: "opacity", label: "Độ trong (opacity)" },
  { id: "anchor", label: "Tâm xoay (điểm neo)" },
  { id: "volume", label: "Âm lượng" },
  { id: "masks", label: "Mặt nạ" },
  { id: "color", label: "Chỉnh màu" },
  { id: "expr", label: "Biểu thức" },
  { id: "fillstroke", label: "Fill / Stroke (lớp hình)" },
  { id: "trim", label: "Trim Paths (lớp hình)" },
  { id: "paths", label: "Đường dẫn hình (lớp hình)" },
  { id: "puppet", label: "Puppet (ghim biến dạng)" },
] as const;

export type GroupId = (typeof GROUPS)[number]["id"];

export const TRANSFORM = ["pos", "scale", "rotation", "opacity", "anchor"] as const;

/** A record that properties name by its id: a mask, a path, a group of paths, a pin. */
export interface Marked {
  id: string;
}

/** The parts of a shape layer's data that are copied. */
export interface ShapeParts {
  paths: (Marked & { g?: string })[];
  fill?: object;
  stroke?: object;
  trim?: object;
  groups?: Marked[];
  order?: string[];
  rootName?: string;
  rootHidden?: boolean;
  tf?: object;
}

/** A layer with the fields of the features whose attributes are copied here. */
export type Clip = Layer & { puppet?: { pins: Marked[] }; colorOn?: boolean };

export const shapeOf = (layer: Layer) =>
  layer.type === "shape" ? (layer.data as unknown as ShapeParts | undefined) : undefined;

/** The one copy that is held. It shares nothing with its source. */
export interface AttributeClip {
  srcId: string;
  srcStart: number;
  srcName: string;
  type: string;
  /** Values of transform and volume as seen at the playhead when they were copied, without expressions. */
  cur: Record<string, PropValue>;
  /** Their values behind the keyframes. */
  st: Record<string, PropValue>;
  keys: Record<string, Keyframe[]>;
  masks: Mask[];
  expr: Record<string, LayerExpression>;
  shape?: ShapeParts;
  puppet?: { pins: Marked[] };
  size?: LayerSize;
  groups: Set<GroupId>;
  colorOn?: boolean;
  color: Record<string, { cur: PropValue; st: PropValue }>;
}

export interface PasteOptions {
  /** All that the copy holds when absent. */
  groups?: ReadonlySet<GroupId>;
  /** False pastes the values seen at copy time alone. */
  keyframes?: boolean;
}

export interface AttrsApi {
  GROUPS: typeof GROUPS;
  hasClip(): boolean;
  clip(): AttributeClip | null;
  copy(layer?: Layer): AttributeClip | null;
  /** How many clips received something. */
  paste(targets?: readonly Layer[], options?: PasteOptions): number;
  pasteSpecial(): void;
}

declare module "../../../core/app" {
  interface Namespaces {
    Attrs: AttrsApi;
  }
}

declare module "../../../core/events" {
  interface Events {
    "attrs:changed": undefined;
  }
}

/** Copies the attributes of one clip onto others. */
export const Attrs = {} as AttrsApi;
App.Attrs = Attrs;
