import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";

export interface MatteApi {
  /** Value and label of each kind of matte. A matte is a layer that determines where another layer is visible. */
  readonly MODES: readonly (readonly [value: string, label: string])[];
  readonly MODE_SHORT: Readonly<Record<string, string>>;
  /**
   * Whether `source` can become the layer's matte. A layer can't be its own matte, neither directly nor through the
   * mattes of other layers.
   */
  can(layer: Layer | null, source: Layer | null): boolean;
  /**
   * Makes `source` the matte of each target layer. Returns the number of changed layers, like `quick`, `release` and
   * `setProp`.
   */
  set(targets: readonly Layer[], source: Layer, options?: { mode?: string; label?: string }): number;
  /** Gives each target layer a matte: the clip on the timeline row below the layer. */
  quick(targets: readonly Layer[], options?: { mode?: string }): number;
  release(targets: readonly Layer[]): number;
  setProp(targets: readonly Layer[], key: "mode", value: string, label?: string): number;
  /** Returns the clip on the timeline row below the layer's row. */
  below(layer: Layer): Layer | null;
  /** Returns the layer's matte. */
  srcOf(layer: Layer): Layer | null;
  /** Returns the layers that use this layer as their matte. */
  users(layer: Layer): Layer[];
  /**
   * Shows or hides the mattes of the target layers. A visible matte is also drawn as a normal layer. Returns the
   * number of mattes.
   */
  setSrcEye(targets: readonly Layer[], on: boolean): number;
  toggleSrcEye(targets: readonly Layer[]): number;
  /**
   * Converts older files, in which a layer stores whether its matte is hidden. Now the matte's own `visible` is
   * false. Returns the number of mattes that were hidden.
   */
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
