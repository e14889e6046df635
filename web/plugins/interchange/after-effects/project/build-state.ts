import { App } from "../../../../core/app";
import type { CompData, Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import type { AEBuildOptions, AEComp, AELayer } from "../../after-effects-api";
import { Package } from "../package/package";

const DEFAULT_FPS = 30;

/** Returns the composition's frame rate. Damaged files may contain compositions without one. */
export const fpsOf = ({ comp }: CompData): number => (Number.isFinite(comp.fps) && comp.fps) || DEFAULT_FPS;

/**
 * A layer that shows one of several pictures at a time, such as mouth shapes, and the record that describes this layer
 * in the exported file. The keyframes that show and hide the pictures are added at the end of the export, when all
 * compositions have been converted.
 */
export interface SwitchJob {
  job: LayerJob;
  record: AELayer & { kind: "precomp" };
}

/** A layer with a track matte, its exported record, and the exported list that contains the record. */
export interface MattedJob {
  job: LayerJob;
  record: AELayer;
  list: AELayer[];
}

/** Everything that is collected during one export to After Effects. */
export class Build {
  readonly #warnings = new Set<string>();
  readonly package = new Package((text) => this.warn(text));
  /** Compositions that are created for the export and do not exist in the project. */
  readonly extras: AEComp[] = [];
  readonly switches: SwitchJob[] = [];
  readonly matted: MattedJob[] = [];
  /** Layers deformed by pins. Their pictures are drawn after all layers have been read. */
  readonly pinned: LayerJob[] = [];
  bakedProps = 0;

  constructor(private readonly options: AEBuildOptions) {}

  get warnings(): string[] {
    return [...this.#warnings];
  }

  get signal(): AbortSignal | null {
    return this.options.signal ?? null;
  }

  warn(text: string): void {
    this.#warnings.add(text);
  }

  progress(fraction: number, text: string): void {
    this.options.onProgress?.(fraction, text);
  }

  checkCancel(): void {
    if (this.signal?.aborted) throw new Error("Đã hủy");
  }
}

/** A layer that is being exported to After Effects. */
export class LayerJob {
  readonly fps: number;
  /** Lines of text for the layer's comment in After Effects. */
  readonly notes: string[] = [];

  constructor(
    readonly build: Build,
    readonly data: CompData,
    readonly layer: Layer,
  ) {
    this.fps = fpsOf(data);
  }

  /** Adds a warning about this layer to the export's report. */
  warn(subject: string, text: string): void {
    this.build.warn(`${subject} "${this.layer.name}"${text}`);
  }

  /** Reports that After Effects has no counterpart for the layer. Returns null, which leaves the layer out. */
  unsupported(): null {
    const { type, name } = this.layer;
    this.build.warn(`Loại lớp "${type}" (lớp "${name}") chưa hỗ trợ xuất sang AE — đã bỏ qua.`);
    return null;
  }

  /** Runs `work` as if the layer's composition were being drawn. `work` must be synchronous. */
  inComp<T>(work: () => T): T {
    const otherComp = this.data.comp === App.project.comp ? null : this.data;
    return Renderer.within({ cur: otherComp }, work);
  }

  /** Returns the times of all frames of the layer. */
  frames(): number[] {
    const { start, dur } = this.layer;
    const count = Math.max(1, Math.round(dur * this.fps));
    return Array.from({ length: count }, (_, i) => start + i / this.fps);
  }

  /**
   * Returns the times of all frames in which the layer or one of its children is visible. A parent still moves its
   * children when it is invisible itself.
   */
  framesOfAll(): number[] {
    const family = new Set([this.layer.id]);
    const { layers } = this.data;
    for (let size = 0; size !== family.size; ) {
      size = family.size;
      for (const { id, parent } of layers) if (parent && family.has(parent)) family.add(id);
    }
    const all = [this.layer, ...layers.filter(({ id }) => family.has(id))];
    const { start, dur } = this.layer;
    const first = Math.round((Math.min(...all.map((one) => one.start)) - start) * this.fps);
    const end = Math.round((Math.max(...all.map((one) => one.start + one.dur)) - start) * this.fps);
    const count = Math.max(1, Math.round(dur * this.fps), end) - first;
    return Array.from({ length: count }, (_, i) => start + (first + i) / this.fps);
  }
}
