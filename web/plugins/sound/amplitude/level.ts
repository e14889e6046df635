import { App } from "../../../core/app";
import type { CompData, Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Inplace } from "../../../model/inplace/api";
import { isCounterpart, pieceAt } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { compIn, timeAround, timeInside } from "../../../model/project/within";
import { Amplitude, type AmplitudeApi, type AmplitudeEntry } from "../amplitude-api";
import { bytesOf, isAmplitude, rateOf } from "./data";

const EPS = 1e-6;

interface Found {
  layer: Layer;
  home: CompData;
}

/**
 * The last known index of each layer in its composition's list, by layer id. Layers are looked up many times per
 * frame, and searching the list would be slow.
 */
const knownIndexes = new Map<string, number>();

/** Finds a layer by its id in the given list. The last known index is tried first. */
function findInList(layers: readonly Layer[], id: string): Layer | undefined {
  const known = layers[knownIndexes.get(id) ?? -1];
  if (known?.id === id) return known;
  const index = layers.findIndex((layer) => layer.id === id);
  if (index >= 0) knownIndexes.set(id, index);
  return layers[index];
}

function find(id: string): Found | null {
  const layers = Renderer.curLayers();
  const layer = findInList(layers, id);
  if (layer) return { layer, home: { comp: Renderer.curComp(), layers } };
  for (const home of App.project.comps.values()) {
    const layer = home.layers.find((one) => one.id === id);
    if (layer) return { layer, home };
  }
  return null;
}

function compOf(reader: Layer | string): string | undefined {
  if (typeof reader === "string") return reader;
  if (Renderer.curLayers().includes(reader)) return Renderer.curComp().id;
  return find(reader.id)?.home.comp.id;
}

/**
 * Returns the layers that show the composition which is being drawn or edited. There is one layer for each level of
 * nesting, the outermost first.
 */
function layersBeingDrawn(): readonly Layer[] {
  if (Renderer.compStack.length) return Renderer.compStack.map(({ layer }) => layer);
  const { st } = Inplace;
  const chain = st && Inplace.resolve(st.hostId, st.chain);
  return chain?.links.map(({ layer }) => layer) ?? [];
}

/**
 * Returns the layers that lead from the composition `from` up to the composition `to` in the current drawing, or null
 * if `from` isn't being drawn inside `to`. The current drawing matters because a composition may be shown several
 * times, each time at another moment.
 */
function drawnPath(from: string, to: string): Layer[] | null {
  const path: Layer[] = [];
  let comp = from;
  for (const layer of layersBeingDrawn().toReversed()) {
    if (hostedComp(layer) !== comp) return null;
    path.unshift(layer);
    comp = find(layer.id)?.home.comp.id ?? "";
    if (comp === to) return path;
  }
  return null;
}

/**
 * Returns an amplitude layer's level at a time, from 0 to 1. Levels are interpolated between frames, so that they
 * change smoothly.
 */
function levelIn(layer: Layer, t: number): number {
  const bytes = bytesOf(layer);
  const x = (t - layer.start + (layer.srcOffset || 0)) * rateOf(layer);
  const i = Math.floor(x);
  if (!bytes.length || i < 0) return 0;
  if (i >= bytes.length - 1) return bytes.at(-1)! / 255;
  return (bytes[i]! * (1 - (x - i)) + bytes[i + 1]! * (x - i)) / 255;
}

const isActiveAt = ({ start, dur }: Layer, t: number): boolean => t >= start - EPS && t < start + dur;

/**
 * Returns the chain of layers from the reader to the composition `to`, or null if the reader doesn't show that
 * composition. The reader is the layer or composition that uses a sound's level.
 */
function pathThroughReader(reader: Layer | string, to: string): Layer[] | null {
  const shown = typeof reader === "string" ? null : hostedComp(reader);
  const inside = shown && Project.compPath(shown, to);
  return inside ? [reader as Layer, ...inside] : null;
}

/**
 * Converts a time of the reader into a time of the composition `to`, which contains the sound. The reader is the
 * layer or composition that uses the sound's level. If `to` is shown several times and the reader itself shows it,
 * the reader's own timing is used.
 */
export function timeFor(reader: Layer | string, to: string, t: number): number {
  const path = pathThroughReader(reader, to);
  return path ? timeInside(path, t) : Amplitude.mapTime(compOf(reader), to, t);
}

interface Heard {
  layer: Layer;
  time: number;
}

/**
 * Finds where a sound continues after a cut. Cutting a clip that shows a nested composition also cuts that
 * composition, so the second part of the sound is in a new composition. Returns the layer with the second part, and
 * the time in its composition.
 */
function continuedIn(sound: Found, reader: Layer | string, t: number): Heard | null {
  const from = compOf(reader);
  const to = sound.home.comp.id;
  if (!from || from === to) return null;
  const path = pathThroughReader(reader, to) ?? Project.compPath(from, to);
  if (!path && !Project.compPath(to, from)) return continuedElsewhere(sound, t);
  let layers = Project.getCompData(from)?.layers ?? [];
  let time = t;
  for (const named of path ?? []) {
    const piece = pieceAt(counterpart(named, layers) ?? named, time, layers);
    time = timeInside([piece], time);
    layers = compIn(piece)?.layers ?? [];
  }
  const counterpartLayer = path?.length ? counterpart(sound.layer, layers) : undefined;
  return counterpartLayer ? { layer: pieceAt(counterpartLayer, time, layers), time } : null;
}

/**
 * Returns the pieces of all cut clips that show a nested composition. Uses plain loops, because this function runs in
 * every frame.
 */
function piecesOfCutHosts(): Layer[] {
  const found: Layer[] = [];
  for (const { layers } of App.project.comps.values())
    for (const layer of layers) if (layer.pieceOf && hostedComp(layer)) found.push(layer);
  return found;
}

/**
 * Finds the second part of a sound whose clip was cut in two. Used if the sound's composition and the reader's
 * composition aren't nested in each other. Both then use the same time.
 */
function continuedElsewhere({ layer, home }: Found, time: number): Heard | null {
  const hosts = piecesOfCutHosts();
  const cut = hosts.filter((host) => hostedComp(host) === home.comp.id);
  const pieces = hosts.filter((host) => cut.some(({ pieceOf }) => pieceOf === host.pieceOf));
  const secondParts = pieces.map((host) => counterpart(layer, compIn(host)?.layers ?? []));
  const rest = secondParts.find((one) => one && isActiveAt(one, time));
  return rest ? { layer: rest, time } : null;
}

const counterpart = (named: Layer, layers: readonly Layer[]): Layer | undefined =>
  layers.find((one) => one === named) ?? layers.find((one) => isCounterpart(one, named));

const entriesOf = ({ comp, layers }: CompData): AmplitudeEntry[] =>
  layers
    .filter(isAmplitude)
    .map((layer) => ({ layer, id: layer.id, name: layer.name, compId: comp.id, compName: comp.name }));

function list(): Layer[];
function list(all: true): AmplitudeEntry[];
function list(all?: true): Layer[] | AmplitudeEntry[] {
  return all ? Project.allComps().flatMap(entriesOf) : App.project.layers.filter(isAmplitude);
}

export const levels = {
  isAmplitude,
  list,

  valueAt(amplitude, t, reader) {
    const id = typeof amplitude === "string" ? amplitude : amplitude?.id;
    const found = id ? find(id) : null;
    if (!found || !isAmplitude(found.layer)) return 0;
    const { comp, layers } = found.home;
    const time = reader ? timeFor(reader, comp.id, t) : t;
    // `amplitude` may be the id of a clip that was cut. The id then stands for the piece that is active at this time.
    const layer = typeof amplitude === "string" ? pieceAt(found.layer, time, layers) : found.layer;
    if (isActiveAt(layer, time)) return levelIn(layer, time);
    const rest = reader ? continuedIn(found, reader, t) : null;
    return rest && isActiveAt(rest.layer, rest.time) ? levelIn(rest.layer, rest.time) : 0;
  },

  mapTime(from, to, t) {
    if (!from || !to || from === to) return t;
    const around = drawnPath(from, to) ?? Project.compPath(to, from);
    if (around?.length) return timeAround(around, t, Project.getCompData(to)!.comp.fps);
    return timeInside(Project.compPath(from, to) ?? [], t);
  },
} satisfies Partial<AmplitudeApi>;
