import { App } from "../../core/app";
import type { ExportFolder, ExportResult } from "../../core/defs";
import type { Pair } from "../../core/geometry";
import type { Interpolation } from "../../model/layer";
import type { FlatPath } from "../../model/path/bezier";

/**
 * The project's data for the script that rebuilds the project in After Effects. Points on a layer are in pixels,
 * measured from the centre of the layer's content. Times are seconds of the composition that contains the layer.
 * Angles are degrees, scales and opacities percent, colours 0 to 1.
 *
 * All values are plain data, because they are written into the script's text.
 */
export interface AEModel {
  version: string;
  projectName: string;
  /** Name of the folder in the project panel of After Effects. */
  folderName: string;
  /** Id of the composition that After Effects opens at the end of the import. */
  root: string;
  media: AEMedia[];
  comps: AEComp[];
  warnings: string[];
  /** Name of the undo step that the import creates in After Effects. Added when the script is generated. */
  undoName?: string;
}

/** A media file that the import script loads into After Effects. */
export interface AEMedia {
  /**
   * Id of the media file: "m:" with the id of a media item, "d:" with the id of a layer whose picture was exported,
   * or "p:" for the frames of a deformed layer.
   */
  id: string;
  /** Path of the media file in the package's folder. For an image sequence, the path of its first picture. */
  file: string;
  kind: "video" | "image" | "audio" | "seq";
  seq?: { fps: number; count: number };
}

export interface AEComp {
  id: string;
  name: string;
  w: number;
  h: number;
  fps: number;
  dur: number;
  bg: AEColor;
  /** The layers of the composition, from the top one to the lowest. */
  layers: AELayer[];
  shyHide?: boolean;
  /** The composition's work area: start and length in seconds. */
  wa?: [start: number, dur: number];
}

export type AEColor = [red: number, green: number, blue: number];

export interface AEKey<T> {
  t: number;
  v: T;
  /** Interpolation from this keyframe to the next. */
  i: Interpolation;
}

export type AEValue<T> = { v: T } | { keys: AEKey<T>[] };
/** A value that may also have an expression. After Effects evaluates the expression `expr`. */
export type AEProperty<T> = AEValue<T> & { expr?: string };

export interface AETransform {
  anchor: AEProperty<Pair>;
  pos: AEProperty<Pair>;
  scale: AEProperty<Pair>;
  rotation: AEProperty<number>;
  opacity: AEProperty<number>;
}

export interface AEMask {
  name: string;
  mode: string;
  inv: boolean;
  closed: boolean;
  path: AEValue<FlatPath>;
  feather: AEValue<number>;
  opacity: AEValue<number>;
  expansion: AEValue<number>;
}

export interface AEText {
  /** The layer's text. Its lines are separated by carriage returns. */
  text: string;
  font: string;
  size: number;
  color: AEColor;
  stroke: AEColor;
  strokeWidth: number;
  bold: boolean;
  italic: boolean;
  align: string;
  leading: number;
  /**
   * Offset from the centre of the text's box to the centre of its letters. It is needed to place the text in After
   * Effects, where scripts can find out the place of the letters, but not that of the box.
   */
  middle: Pair;
}

export interface AETrim {
  start: AEValue<number>;
  end: AEValue<number>;
  offset: AEValue<number>;
}

export type AEInk = [...AEColor, alpha: 1];

export interface AEShapePath {
  name: string;
  closed: boolean;
  path: AEValue<FlatPath>;
}

export interface AEShapeFill {
  color: AEInk;
  opacity: AEValue<number>;
}

export interface AEShapeStroke {
  color: AEInk;
  width: AEValue<number>;
  opacity: AEValue<number>;
  /** Shape of the stroke's ends: 1 is butt, 2 round, 3 square. */
  cap: number;
  /** Shape of the stroke's corners: 1 is miter, 2 round, 3 bevel. */
  join: number;
  /** Length of the stroke's dashes in pixels; 0 draws a solid line. */
  dash: number;
  gap: number;
}

export interface AEShapeGroup {
  name: string;
  hidden: boolean;
  paths: AEShapePath[];
  fill: AEShapeFill | null;
  stroke: AEShapeStroke | null;
  trim: AETrim | null;
  /** The shape group's transform; null if the group has none. */
  xf: AETransform | null;
}

export interface AEShape {
  /** All shape groups of the layer, from the lowest to the top. */
  groups: AEShapeGroup[];
  /** Paths, fill, stroke and trim of the lowest shape group, for import scripts that don't read `groups`. */
  paths: AEShapePath[];
  fill: AEShapeFill | null;
  stroke: AEShapeStroke | null;
  trim: AETrim | null;
}

/** An effect of After Effects that imitates the layer's colour grade. */
export interface AELayerEffect {
  /** The effect's internal name in After Effects. It doesn't depend on the language. */
  match: string;
  name: string;
  /** The effect's internal name in older versions of After Effects. */
  fallback?: string;
  /** Settings of the effect: internal name (`match`), displayed name (`alt`) and value (`rec`). */
  props: { match: string; alt: string; rec: AEValue<number> }[];
  note?: string;
}

/** Fields of every exported layer, whatever its kind. */
export interface AELayerBase {
  /** Id of the layer, unique only within its composition. */
  id: string;
  name: string;
  start: number;
  dur: number;
  /** Position in the source file at the layer's start, in seconds. */
  srcOffset: number;
  enabled: boolean;
  locked: boolean;
  muted: boolean;
  /** Id of the parent layer, which itself may be missing from the export. */
  parent: string | null;
  /**
   * Whether the layer shows or plays a media file or a nested composition. Only then does `srcOffset` have an effect.
   */
  hasSource: boolean;
  /** Whether only the layer's sound is used. */
  noVisual: boolean;
  /** Number of the layer's properties that have a keyframe for every frame. */
  baked: number;
  masks: AEMask[];
  /** Index of the label colour in After Effects; 0 for none. */
  label?: number;
  shy?: boolean;
  xf: AETransform;
  matte?: { src: string; type: string };
  /** Volume of the layer in decibels. */
  audio?: AEValue<number>;
  effects?: AELayerEffect[];
  comment?: string;
}

/** The kind of an exported layer, with the fields of that kind. */
export type AEContent =
  /** `media` is the id of the layer's media file, or null if the file is missing. */
  | { kind: "footage"; media: string | null }
  | { kind: "solid"; color: AEColor; w: number; h: number; adjustment?: true }
  | { kind: "null" }
  | { kind: "text"; text: AEText }
  | { kind: "precomp"; comp: string }
  | { kind: "shape"; shape: AEShape };

export type AELayer = AELayerBase & AEContent;

/** A file of the exported package. A blob's content is read only when the package is written. */
export interface AEPackageFile {
  path: string;
  blob?: Blob;
  text?: string;
}

export interface AEBuildResult {
  model: AEModel;
  /** Text of the script that imports the package into After Effects. */
  jsx: string;
  jsxName: string;
  /** All files of the exported package, beginning with the script and the instructions. */
  files: AEPackageFile[];
  warnings: string[];
  /** Name of the folder that contains all files. */
  folder: string;
  stats: { comps: number; mediaFiles: number; puppetFrames: number; drawings: number; bakedProps: number };
}

/** Result of the export to After Effects. */
export interface AEExportResult extends ExportResult {
  report: AEBuildResult;
}

export interface AEBuildOptions {
  onProgress?(fraction: number, text: string): void;
  signal?: AbortSignal | null;
}

export interface AEExportApi {
  /** Reads the whole project and collects the exported data. Doesn't change the project. */
  build(options?: AEBuildOptions): Promise<AEBuildResult>;
  /** Writes the package into `folder` if the target is a folder, otherwise as one ZIP file. */
  write(
    result: AEBuildResult,
    target: "zip" | "folder",
    folder: ExportFolder | null | undefined,
    progress: (fraction: number, text: string) => void,
    signal?: AbortSignal | null,
  ): Promise<ExportResult>;
}

export interface AEJsxApi {
  /** Returns the script that rebuilds the project when After Effects runs it. */
  generate(model: AEModel): string;
  /** Returns the part of the import script that is equal for all projects. */
  runtimeSource(): string;
}

declare module "../../core/app" {
  interface Namespaces {
    AEExport?: AEExportApi;
    AEJsx?: AEJsxApi;
  }
}

/** The API of the export to After Effects. The files in `after-effects/` add its members. */
export const AEExport = {} as AEExportApi;
App.AEExport = AEExport;

export const AEJsx = {} as AEJsxApi;
App.AEJsx = AEJsx;
