import type { LayerRuntime } from "../web/core/records";

/** Functions that run inside the page. They are sent as text, so none may use anything outside its own body. */

/** Returns the faults of the open document. The list is empty if the document is valid. */
export async function documentFaults(): Promise<string[]> {
  const App = window.App;
  if (!App?.ready) return [];
  const faults: string[] = [];
  const seen = new Set<string>();
  const unique = (id: string, what: string) => {
    if (!id || seen.has(id)) faults.push(`${what} id "${id}" is missing or used twice`);
    seen.add(id);
  };
  /** Returns whether the encoded picture of a drawing differs from the drawing, so a save would lose changes. */
  const outdated = async ({ canvas, encoded, loading }: LayerRuntime) => {
    const file = loading || !canvas ? null : await encoded?.file().catch(() => null);
    if (!file || !canvas) return false;
    const { width, height } = canvas;
    const saved = new OffscreenCanvas(width, height);
    saved.getContext("2d")!.drawImage(await createImageBitmap(file), 0, 0);
    const [a, b] = [saved, canvas].map((one) => one.getContext("2d")!.getImageData(0, 0, width, height).data);
    return a!.some((value, i) => Math.abs(value - b![i]!) > 1);
  };
  // Only one drawing is checked after each action. Reading the pixels of all drawings takes longer than most actions.
  const drawings = App.Project.allLayers().filter(({ rt }) => "canvas" in rt);
  const page = window as { drawingsChecked?: number };
  page.drawingsChecked = (page.drawingsChecked ?? 0) + 1;
  const drawing = drawings[page.drawingsChecked % drawings.length];
  if (drawing && (await outdated(drawing.rt))) faults.push(`${drawing.id} would be saved as it was`);
  const keyIds = new Set<string>();
  for (const { comp, layers } of App.Project.storedComps()) {
    unique(comp.id, "composition");
    const lastOfRow = new Map<string, { end: number; index: number }>();
    const ids = new Set(layers.map((layer) => layer.id));
    for (const [index, layer] of layers.entries()) {
      const where = `${comp.id}/${layer.id}`;
      unique(layer.id, "layer");
      for (const n of [layer.start, layer.dur, layer.srcOffset, ...layer.pos, ...layer.scale]) {
        if (!Number.isFinite(n)) faults.push(`${where} holds a number that is none`);
      }
      const ends = [layer.start, layer.start + layer.dur].map((t) => t * App.util.fpsOf(comp.fps));
      if (ends.some((frame) => Math.abs(frame - Math.round(frame)) > 0.00001))
        faults.push(`${where} begins or ends between frames: ${ends.join(" to ")}`);
      if (!(layer.dur > 0)) faults.push(`${where} has no length`);
      if (layer.parent && !ids.has(layer.parent)) faults.push(`${where} follows a parent that is gone`);
      const before = lastOfRow.get(layer.row ?? "");
      if (before && before.index !== index - 1) faults.push(`${where} stands apart from its row`);
      if (before && layer.start < before.end - 0.0001) faults.push(`${where} overlaps its neighbour`);
      lastOfRow.set(layer.row ?? "", { end: layer.start + layer.dur, index });
      for (const key of Object.values(layer.keys).flat()) {
        if (keyIds.has(key.id)) faults.push(`${where} shares keyframe ${key.id}`);
        keyIds.add(key.id);
      }
    }
  }
  for (const { data } of App.Project.allLayers())
    if (App.Project.getCompData(data.compId)?.comp.hidden) faults.push(`hidden copy ${data.compId} is shown`);
  for (const id of App.state.selection) if (!App.getLayer(id)) faults.push(`selected layer ${id} is gone`);
  return faults;
}

/**
 * Returns the document as it would be saved, without fields that differ between two saves of the same work. Numbers
 * are rounded, because loading snaps times to frames and may change their last digits.
 */
export function savedText(): string {
  const { savedAt: _, openPath: __, views: ___, ...document } = window.App.Project.toJSON();
  return JSON.stringify(document, (_key, value) =>
    typeof value === "number" ? Number(value.toFixed(9)) : value,
  );
}
