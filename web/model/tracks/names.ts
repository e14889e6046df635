import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { isAwaited } from "../awaited-names";
import { Project } from "../project/api";
import { Tracks, type TracksApi } from "./api";

const MAX_NUMBER = 100_000;

function rememberRows(layers: readonly Layer[]): void {
  for (const layer of layers) if (layer.rt) layer.rt.lastRow = layer.row;
}

/**
 * Returns the name without its number. "Hình tròn 1" only counts as a numbered name if a layer "Hình tròn" exists.
 */
function baseOf(layer: Layer, layers: readonly Layer[]): string {
  const text = /^(.+) \d+$/.exec(layer.name)?.[1];
  return text && layers.some((one) => one !== layer && one.name === text) ? text : layer.name;
}

function hasChangedRow(layer: Layer): boolean {
  const last = layer.rt?.lastRow;
  return Boolean(last && last !== layer.row && layer.name);
}

/**
 * Returns the name with the lowest number from `first` on that no layer has. Names of deleted layers that an
 * expression, for example, still uses are skipped too (`isAwaited`).
 */
function withFreeNumber(base: string, first: number, taken: ReadonlySet<string>): string {
  for (let number = first; number < first + MAX_NUMBER; number++) {
    const name = `${base} ${number}`;
    if (!taken.has(name) && !isAwaited(name)) return name;
  }
  return base;
}

/**
 * Part of `Tracks` that names clips. Clips on the same row may share a name. If one of them is moved to another row,
 * it gets a new number, so that the user can tell the rows apart.
 */
export const names = {
  nextName(base: string, layers: Layer[] = App.project.layers, except?: Layer): string {
    return withFreeNumber(
      base,
      1,
      new Set(layers.filter((layer) => layer !== except).map(({ name }) => name)),
    );
  },

  nameForNew(proposed) {
    const [, base, number] = /^(.+) (\d+)$/.exec(proposed) ?? [];
    // Several layers may have the same name if it has no number, for example several backgrounds. But if an expression
    // still refers to a deleted layer with this name, the new layer gets a number, so that the expression doesn't use
    // it.
    if (!base) return isAwaited(proposed) ? Tracks.nextName(proposed) : proposed;
    return withFreeNumber(base, Number(number), new Set(App.project.layers.map(({ name }) => name)));
  },

  _autoName(layers: Layer[]): boolean {
    let changed = false;
    for (const layer of layers) {
      if (!hasChangedRow(layer)) continue;
      if (!layers.some((one) => one.name === layer.name && one.row !== layer.row)) continue;
      layer.name = Tracks.nextName(baseOf(layer, layers), layers, layer);
      changed = true;
    }
    rememberRows(layers);
    return changed;
  },

  resetRowMarks(): void {
    rememberRows(Project.allLayers());
  },
} satisfies Partial<TracksApi>;

App.on("project:changed", ({ restored }) => {
  if (restored) Tracks.resetRowMarks();
  else rememberRows(App.project.layers.filter((layer) => !layer.rt?.lastRow));
});
