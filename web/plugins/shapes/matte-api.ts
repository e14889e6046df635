import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";

export interface MatteApi {
  /** Value and label of each way in which a matte lets the picture through. */
  readonly MODES: readonly (readonly [value: string, label: string])[];
  readonly MODE_SHORT: Readonly<Record<string, string>>;
  /** Whether the source may be the layer's matte: not itself, and no loop. */
  can(layer: Layer | null, source: Layer | null): boolean;
  /** The answers count layers; 0 means that nothing changed. */
  set(targets: readonly Layer[], source: Layer, options?: { mode?: string; label?: string }): number;
  /** Each target shows only inside the clip of the row below. */
  quick(targets: readonly Layer[], options?: { mode?: string }): number;
  release(targets: readonly Layer[]): number;
  setProp(targets: readonly Layer[], key: "mode", value: string, label?: string): number;
  /** The clip that `quick` takes for the layer. */
  below(layer: Layer): Layer | null;
  srcOf(layer: Layer): Layer | null;
  users(layer: Layer): Layer[];
  /** Whether the sources also show as layers of their own. */
  setSrcEye(targets: readonly Layer[], on: boolean): number;
  toggleSrcEye(targets: readonly Layer[]): number;
  /** Older files say with the target whether its source is hidden. */
  migrate(comps?: readonly CompData[]): number;
  /** The button of a row head. */
  cell(layer: Layer): HTMLElement;
  menu(layer: Layer, x: number, y: number): void;
}

declare module "../../core/app" {
  interface Namespaces {
    Matte?: MatteApi;
  }
}

/** Layers that decide where other layers show. */
export const Matte = {} as MatteApi;
App.Matte = Matte;
