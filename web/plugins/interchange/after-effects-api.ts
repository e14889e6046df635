import { App } from "../../core/app";
import type { ExportFolder, ExportResult } from "../../core/defs";
import type { Pair } from "../../core/geometry";
import type { Interpolation } from "../../model/layer";
import type { FlatPath } from "../../model/path/bezier";

/**
 * What the import script learns of the project. Lengths are pixels from the middle of a layer's content, times seconds
 * of the composition that holds the layer, angles degrees, scales and opacities percent, colours 0 to 1: the script
 * turns them into what After Effects expects. Everything is plain data, so that it survives as text.
 */
export interface AEModel {
  version: string;
  projectName: string;
  /** Of the folder in the project panel there. */
  folderName: string;
  /** The composition to open at the end. */
  root: string;
  media: AEMedia[];
  comps: AEComp[];
  warnings: string[];
  /** Added when the script is made. */
  undoName?: string;
}

/** A file that the script imports. */
export interface AEMedia {
  /** "m:" and the id of a medium; "d:" and that of a layer whose picture was written; "p:" for a bent layer's frames. */
  id: string;
  /** Below the package's folder; of a sequence the first picture. */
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
  /** The top layer first. */
  layers: AELayer[];
  shyHide?: boolean;
  /** The work area: start and length. */
  wa?: [start: number, dur: number];
}

export type AEColor = [red: number, green: number, blue: number];

export interface AEKey<T> {
  t: number;
  v: T;
  /** How the value goes on from here. */
  i: Interpolation;
}

export type AEValue<T> = { v: T } | { keys: AEKey<T>[] };
/** `expr`: a text that After Effects computes the value with. */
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
  /** Its lines end with carriage returns. */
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
  /** The middle of the letters, which is all that a script learns there, from the middle of the text's box. */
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
  /** 1 butt, 2 round, 3 square. */
  cap: number;
  /** 1 miter, 2 round, 3 bevel. */
  join: number;
  /** 0 makes a solid line. */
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
  /** Null for a group that stands where it was drawn. */
  xf: AETransform | null;
}

export interface AEShape {
  /** The lowest group first. */
  groups: AEShapeGroup[];
  /** Of the lowest group, for scripts that know no groups. */
  paths: AEShapePath[];
  fill: AEShapeFill | null;
  stroke: AEShapeStroke | null;
  trim: AETrim | null;
}

/** An effect as the colour grade gives it. */
export interface AELayerEffect {
  match: string;
  name: string;
  fallback?: string;
  props: { match: string; alt: string; rec: AEValue<number> }[];
  note?: string;
}

/** What every layer has. */
export interface AELayerBase {
  /** Only unique within its composition. */
  id: string;
  name: string;
  start: number;
  dur: number;
  /** The time in the source at the layer's start. */
  srcOffset: number;
  enabled: boolean;
  locked: boolean;
  muted: boolean;
  /** It may name a layer that was left out. */
  parent: string | null;
  /** The source has a time of its own. */
  hasSource: boolean;
  /** Only its sound counts. */
  noVisual: boolean;
  /** How many properties have a keyframe for each frame. */
  baked: number;
  masks: AEMask[];
  /** The number of the label colour there; 0 for none. */
  label?: number;
  shy?: boolean;
  xf: AETransform;
  matte?: { src: string; type: string };
  /** The sound level in decibels. */
  audio?: AEValue<number>;
  effects?: AELayerEffect[];
  comment?: string;
}

/** What a layer is there. */
export type AEContent =
  /** Without a medium its file is missing. */
  | { kind: "footage"; media: string | null }
  | { kind: "solid"; color: AEColor; w: number; h: number; adjustment?: true }
  | { kind: "null" }
  | { kind: "text"; text: AEText }
  | { kind: "precomp"; comp: string }
  | { kind: "shape"; shape: AEShape };

export type AELayer = AELayerBase & AEContent;

/** A file of the package; its content stays where it lies until the package is written. */
export interface AEPackageFile {
  path: string;
  blob?: Blob;
  text?: string;
}

export interface AEBuildResult {
  model: AEModel;
  /** The import script. */
  jsx: string;
  jsxName: string;
  /** The script and the read-me first. */
  files: AEPackageFile[];
  warnings: string[];
  /** The folder that holds all files. */
  folder: string;
  stats: { comps: number; mediaFiles: number; puppetFrames: number; drawings: number; bakedProps: number };
}

/** What the exporter answers. */
export interface AEExportResult extends ExportResult {
  report: AEBuildResult;
}

export interface AEBuildOptions {
  onProgress?(fraction: number, text: string): void;
  signal?: AbortSignal | null;
}

export interface AEExportApi {
  /** Reads the whole project, which stays as it is. */
  build(options?: AEBuildOptions): Promise<AEBuildResult>;
  /** Into the folder when the target is one, else as one file. */
  write(
    result: AEBuildResult,
    target: "zip" | "folder",
    folder: ExportFolder | null | undefined,
    progress: (fraction: number, text: string) => void,
    signal?: AbortSignal | null,
  ): Promise<ExportResult>;
}

export interface AEJsxApi {
  /** The script that builds the model's project when After Effects runs it. */
  generate(model: AEModel): string;
  /** The script without a model. */
  runtimeSource(): string;
}

declare module "../../core/app" {
  interface Namespaces {
    AEExport?: AEExportApi;
    AEJsx?: AEJsxApi;
  }
}

/** The way into After Effects; implemented by the files of `after-effects/`. */
export const AEExport = {} as AEExportApi;
App.AEExport = AEExport;

export const AEJsx = {} as AEJsxApi;
App.AEJsx = AEJsx;
