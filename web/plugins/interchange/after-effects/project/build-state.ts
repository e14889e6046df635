import { App } from "../../../../core/app";
import type { CompData, Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import type { AEBuildOptions, AEComp, AELayer } from "../../after-effects-api";
import { Package } from "../package/package";

const FPS = 30;

/** Compositions of damaged files may have none. */
export const fpsOf = ({ comp }: CompData): number => (Number.isFinite(comp.fps) && comp.fps) || FPS;

/** A switch layer and what became of it. */
export interface SwitchJob {
  job: LayerJob;
  record: AELayer & { kind: "precomp" };
}

/** A layer that another one cuts out, and the list that it stands in. */
export interface MattedJob {
  job: LayerJob;
  record: AELayer;
  list: AELayer[];
}

/** What one build gathers; it ends with it. */
export class Build {
  readonly #warnings = new Set<string>();
  readonly package = new Package((text) => this.warn(text));
  /** Compositions that only exist there. */
  readonly extras: AEComp[] = [];
  readonly switches: SwitchJob[] = [];
  readonly matted: MattedJob[] = [];
  /** Layers whose pictures are made when all others are read. */
  readonly bent: LayerJob[] = [];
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

/** One layer on its way into the model. */
export class LayerJob {
  readonly fps: number;
  /** Lines for the layer's comment. */
  readonly notes: string[] = [];

  constructor(
    readonly build: Build,
    readonly data: CompData,
    readonly layer: Layer,
  ) {
    this.fps = fpsOf(data);
  }

  /** Tells what the user has to know about this layer. */
  warn(subject: string, text: string): void {
    this.build.warn(`${subject} "${this.layer.name}"${text}`);
  }

  /** There is no counterpart: the layer stays out. */
  unsupported(): null {
    const { type, name } = this.layer;
    this.build.warn(`Loại lớp "${type}" (lớp "${name}") chưa hỗ trợ xuất sang AE — đã bỏ qua.`);
    return null;
  }

  /** Runs synchronous work as a part of drawing the layer's composition, whichever is open. */
  inComp<T>(work: () => T): T {
    const cur = this.data.comp === App.project.comp ? null : this.data;
    return Renderer.within({ cur }, work);
  }

  /** The time of each of its frames; the last one ends with the layer. */
  frames(): number[] {
    const { start, dur } = this.layer;
    const count = Math.max(1, Math.round(dur * this.fps));
    return Array.from({ length: count }, (_, i) => start + i / this.fps);
  }

  /** The same, and those of all that hangs on it: what carries others moves on when it is not seen itself. */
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
