import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";

export interface MatteApi {
  /** Value and label of each kind of matte. A matte is a layer that determines where another layer is visible. */
  readonly MODES: readonly (readonly [value: string, label: string])[];
  readonly MODE_SHORT: Readonly<Record<string, string>>;
  /** Whether `source` can be the layer's matte. Not allowed are the layer itself and circular references. */
  can(layer: Layer | null, source: Layer | null): boolean;
  /** Sets a matte. All functions that return a number return how many layers have changed. */
  set(targets: readonly Layer[], source: Layer, options?: { mode?: string; label?: string }): number;
  /** Uses the clip on the row below as the matte of each target. */
  quick(targets: readonly Layer[], options?: { mode?: string }): number;
  release(targets: readonly Layer[]): number;
  setProp(targets: readonly Layer[], key: "mode", value: string, label?: string): number;
  /** Returns the clip on the timeline row below the layer's row. `quick` makes this clip the layer's matte. */
  below(layer: Layer): Layer | null;
  srcOf(layer: Layer): Layer | null;
  users(layer: Layer): Layer[];
  /** Sets whether the mattes of the targets are also visible as normal layers. */
  setSrcEye(targets: readonly Layer[], on: boolean): number;
  toggleSrcEye(targets: readonly Layer[]): number;
  /** Converts older files, in which the matted layer stores whether its matte is hidden. */
  migrate(comps?: readonly CompData[]): number;
  /** Returns the matte button that the timeline shows in the head of the layer's row. */
  cell(layer: Layer): HTMLElement;
  menu(layer: Layer, x: number, y: number): void;
}

declare module "../../core/app" {
  interface Namespaces {
    Matte?: MatteApi;
  }
}

/** Track mattes: layers that determine where other layers are visible. */
export const Matte = {} as MatteApi;
App.Matte = Matte;
