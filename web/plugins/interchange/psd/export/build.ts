import type { Layer as Node, PixelData, Psd } from "ag-psd";
import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { Draw, hasEffects } from "../../../../engine/renderer/stages";
import { changesBelow, hasPicture } from "../../../../model/layer";
import { Project } from "../../../../model/project/api";
import { openableComp } from "../../../../model/project/nesting";
import { timeInside } from "../../../../model/project/within";
import type { PsdExportOptions, PsdExportReport } from "../../psd-api";
import { insert } from "./paths";
import { LayerCanvas, type Place } from "./raster";

const MAX_GROUP_DEPTH = 6;
/** Half the side in pixels of a marker that shows a body part's pivot. */
const MARKER_RADIUS_PX = 2;
const MARKER_COLOR = [255, 0, 0, 255];

const DEFAULTS: PsdExportOptions = { mode: "layers", hidden: true, pivots: true };
const ADJUSTMENT = "lớp chỉnh màu — hiệu ứng đã nằm trong ảnh tổng hợp";

/** Draws one picture of the exported PSD document. */
export type Step = () => void;

/**
 * Pictures of the exported PSD document are drawn after its structure is known. Returns a function that runs `step` at
 * that time. The renderer then draws the same nested composition (`cur`) as it does now.
 */
function inSameScope(step: Step): Step {
  const { cur, compStack, _depth } = Renderer;
  return () => Renderer.within({ cur, compStack, _depth }, step);
}

class Writer {
  readonly report: PsdExportReport = { layers: 0, groups: 0, pivots: 0, skipped: [] };
  readonly steps: Step[] = [];

  constructor(
    private readonly sheet: LayerCanvas,
    private readonly options: PsdExportOptions,
  ) {}

  /**
   * Converts the layers of a composition to PSD layers and groups, the lowest first. Markers for the pivots of
   * characters lie above them.
   */
  nodes(place: Place, depth: number): Node[] {
    const list: Node[] = [];
    const shown = Renderer.shownIn(place.comp, place.layers, place.t);
    for (const layer of place.layers.toReversed()) {
      if (layer.rig?.guide || !(hasPicture(layer) || changesBelow(layer))) continue;
      const hidden = !shown.has(layer);
      const reason = this.#reasonToSkip(layer, hidden, place.t);
      if (reason) this.report.skipped.push(`${layer.name} (${reason})`);
      else insert(this.#node(layer, hidden, place, depth), list);
    }
    return this.options.pivots ? [...list, ...this.#markers(place)] : list;
  }

  /** Returns in Vietnamese why the layer is left out, or an empty string if it is written. */
  #reasonToSkip(layer: Layer, hidden: boolean, t: number): string {
    if (changesBelow(layer)) return ADJUSTMENT;
    if (hidden && !this.options.hidden) return "ẩn";
    if (!Renderer.isActive(layer, t)) return "không có ở khung này";
    const { w, h } = Renderer.layerSize(layer, t);
    return w > 0 && h > 0 ? "" : "không có hình";
  }

  #node(layer: Layer, hidden: boolean, place: Place, depth: number): Node {
    const { name } = layer;
    const opacity = util.clamp(Renderer.layerState(layer, place.t).opacity, 0, 1);
    const common = { name, hidden, opacity };
    const children = depth < MAX_GROUP_DEPTH ? this.#groupNodes(layer, place, depth) : null;
    if (children) {
      this.report.groups++;
      return { ...common, opened: true, children };
    }
    this.report.layers++;
    const node: Node = common;
    this.steps.push(inSameScope(() => void Object.assign(node, this.sheet.layer(layer, place))));
    return node;
  }

  /**
   * Converts a nested composition to the layers of a PSD group. Returns null if an effect or matte applies to the
   * whole composition, which must then be written as one picture.
   */
  #groupNodes(layer: Layer, { comp, layers, t, matrix }: Place, depth: number): Node[] | null {
    const child = Project.getCompData(openableComp(layer));
    const matte = Renderer.matteSource(comp, layers, layer, t);
    if (!child || matte || Renderer.isHooked(layer) || hasEffects(new Draw(layer, t))) return null;
    const { w, h } = Renderer.layerSize(layer, t);
    const world = Renderer.mulMat(matrix, Renderer.worldMatrix(layer, t));
    const inside: Place = {
      comp: child.comp,
      layers: child.layers,
      t: timeInside([layer], t),
      matrix: Renderer.mulMat(world, [1, 0, 0, 1, -w / 2, -h / 2]),
    };
    return Renderer.nest(layer, child.comp.id, () =>
      Renderer.within({ cur: child }, () => this.nodes(inside, depth + 1)),
    );
  }

  #markers({ layers, t, matrix: [a, b, c, d, e, f] }: Place): Node[] {
    const parts = layers.filter((layer) => layer.rig?.part && Renderer.isActive(layer, t));
    return parts.map((layer) => {
      this.report.pivots++;
      const { x, y } = Renderer.anchorWorld(layer, t);
      return marker(layer.rig!.part!, Math.round(a * x + c * y + e), Math.round(b * x + d * y + f));
    });
  }
}

function marker(part: string, x: number, y: number): Node {
  const side = MARKER_RADIUS_PX * 2;
  const data = Uint8ClampedArray.from({ length: side * side * 4 }, (_, i) => MARKER_COLOR[i % 4]!);
  return {
    name: `pivot:${part}`,
    hidden: true,
    left: x - MARKER_RADIUS_PX,
    top: y - MARKER_RADIUS_PX,
    right: x + MARKER_RADIUS_PX,
    bottom: y + MARKER_RADIUS_PX,
    imageData: { data, width: side, height: side },
  };
}

const flattened = (name: string, imageData: PixelData): Node => {
  const { width: right, height: bottom } = imageData;
  return { name: name || "Gộp", left: 0, top: 0, right, bottom, imageData };
};

/**
 * Returns the structure of the PSD document without pictures, and the steps that draw its pictures one after another.
 */
export function plan(given: Partial<PsdExportOptions> = {}): {
  psd: Psd;
  report: PsdExportReport;
  steps: Step[];
} {
  const options = { ...DEFAULTS, ...given };
  const { comp, layers } = App.project;
  const { width, height, name } = comp;
  const place: Place = { comp, layers, t: App.state.time, matrix: [1, 0, 0, 1, 0, 0] };
  const sheet = new LayerCanvas(width, height);
  const writer = new Writer(sheet, options);
  const psd: Psd = { width, height };
  const whole = () => {
    psd.imageData = sheet.composite(place);
    if (options.mode === "flat") psd.children = [flattened(name, psd.imageData)];
  };
  if (options.mode === "flat") return { psd, report: { ...writer.report, layers: 1 }, steps: [whole] };
  psd.children = Renderer.within({ cur: null }, () => writer.nodes(place, 0));
  return { psd, report: writer.report, steps: [whole, ...writer.steps] };
}

export function build(options?: Partial<PsdExportOptions>): { psd: Psd; report: PsdExportReport } {
  const { psd, report, steps } = plan(options);
  for (const step of steps) step();
  return { psd, report };
}
