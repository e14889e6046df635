import { App } from "../../../core/app";
import type { CompData, Composition, Layer } from "../../../core/records";
import { isSameName } from "../../../core/text";
import { Renderer } from "../../../engine/renderer/api";
import { Inplace } from "../../../model/inplace/api";
import { isCounterpart, isPiece, originOf, pieceAt } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { isSeen, limitsOf } from "../../../model/project/cut-comps";
import { hostedComp } from "../../../model/project/nesting";
import { compIn, timeAround, timeInside } from "../../../model/project/within";
import { Amplitude, type AmplitudeApi, type AmplitudeEntry } from "../amplitude-api";
import { bytesOf, isAmplitude, rateOf } from "./data";

const EPS = 1e-6;

interface FoundLayer {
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

function findLayer(id: string): FoundLayer | null {
  const layers = Renderer.curLayers();
  const layer = findInList(layers, id);
  if (layer) return { layer, home: { comp: Renderer.curComp(), layers } };
  for (const home of App.project.comps.values()) {
    const layer = home.layers.find((one) => one.id === id);
    if (layer) return { layer, home };
  }
  return null;
}

function compIdOf(follower: Layer | string): string | undefined {
  if (typeof follower === "string") return follower;
  if (Renderer.curLayers().includes(follower)) return Renderer.curComp().id;
  return findLayer(follower.id)?.home.comp.id;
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
 * Returns the layers through which `innerComp` is nested in `outerComp`, in the frame that is being drawn. Returns
 * null if it isn't nested there. A composition may be nested several times, with different times, so only the place
 * that is being drawn counts.
 */
function drawnPath(innerComp: string, outerComp: string): Layer[] | null {
  const path: Layer[] = [];
  let comp = innerComp;
  for (const layer of layersBeingDrawn().toReversed()) {
    if (hostedComp(layer) !== comp) return null;
    path.unshift(layer);
    comp = findLayer(layer.id)?.home.comp.id ?? "";
    if (comp === outerComp) return path;
  }
  return null;
}

const layersBeforeCut = ({ cut }: Composition): readonly Layer[] =>
  Project.getCompData(cut?.whole)?.layers ?? [];

/** Whether a part of a cut scene has a copy of the sound, or lacks it only because the sound isn't heard during this part. */
function isKnownIn({ comp, layers }: CompData, sound: Layer): boolean {
  if (layers.some((one) => isCounterpart(one, sound))) return true;
  const original = layersBeforeCut(comp).find((one) => isCounterpart(one, sound));
  return original !== undefined && !isSeen(original, limitsOf(comp));
}

/** Whether both compositions are parts of the same cut scene. */
function arePartsOfOneScene(one: CompData, other: CompData): boolean {
  if (!one.comp.cut || !other.comp.cut) return false;
  if (one.comp.cut.whole !== undefined && one.comp.cut.whole === other.comp.cut.whole) return true;
  const origins = new Set(other.layers.map(originOf));
  return one.layers.some((layer) => origins.has(originOf(layer)));
}

/**
 * A part of a cut scene may lack its copy of a sound from another part (`home`). Returns the sound that the user has
 * recorded there instead: one with the same name that is unknown in the other part. Returns undefined if the part never had
 * a copy, because the sound isn't heard during this part.
 */
function newRecording({ comp, layers }: CompData, { layer, home }: FoundLayer): Layer | undefined {
  const { start = layer.start, end = Project.layerEnd(layer) } = layer.uncut ?? {};
  if (!isSeen({ ...layer, start, dur: end - start }, limitsOf(comp))) return undefined;
  return layers.find((one) => isAmplitude(one) && isSameName(one.name, layer.name) && !isKnownIn(home, one));
}

/** Returns the origins of all parts of a sound. There are several if the sound itself was cut, maybe before its scene. */
function originsOfSound({ layer, home }: FoundLayer): Set<string> {
  const lists = layer.pieceOf ? [home.layers, layersBeforeCut(home.comp)] : [];
  const parts = lists.flatMap((layers) => {
    const copy = sameOrCopyIn(layer, layers);
    return copy ? layers.filter((one) => isPiece(one, copy)) : [];
  });
  return new Set([layer, ...parts].map(originOf));
}

/**
 * If a clip was cut, each part shows its own copy of a sound, but both may show the same character. Returns the copy of
 * the sound that lies beside or around the character in the frame that is being drawn. Returns null if the part that is
 * being drawn has no copy, because the sound is only heard in another part. Returns the sound itself if it doesn't lie in a
 * cut clip.
 *
 * `follower`: the layer that moves with the loudness of the sound, or the id of its composition.
 */
function copyAround(sound: FoundLayer, follower: Layer | string): FoundLayer | null {
  const from = compIdOf(follower);
  if (!from || from === sound.home.comp.id || drawnPath(from, sound.home.comp.id)) return sound;
  const origins = originsOfSound(sound);
  for (const { id } of layersBeingDrawn().toReversed()) {
    const home = findLayer(id)?.home;
    if (!home) continue;
    const copy = home.layers.find((one) => isAmplitude(one) && origins.has(originOf(one)));
    if (copy) return { layer: copy, home };
    if (!arePartsOfOneScene(home, sound.home)) continue;
    const layer = newRecording(home, sound);
    return layer ? { layer, home } : null;
  }
  return sound;
}

/**
 * Returns the loudness that a layer stores for time `t`, from 0 to 1. Values between two frames are interpolated, so
 * that they change smoothly.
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
 * Returns the nested layers that lead from `follower` to the composition `to`, beginning with `follower`. Returns null
 * if `follower` doesn't show a composition that contains `to`.
 *
 * `follower`: a layer that moves with the loudness of a sound, or only the id of the composition in which such a layer
 * lies.
 */
function pathThroughFollower(follower: Layer | string, to: string): Layer[] | null {
  const shown = typeof follower === "string" ? null : hostedComp(follower);
  const inside = shown && Project.compPath(shown, to);
  return inside ? [follower as Layer, ...inside] : null;
}

/**
 * Converts a time of the composition in which `follower` lies to a time of the composition `to`. `follower`: a layer
 * that moves with the loudness of a sound, or the id of this layer's composition.
 */
export function timeFor(follower: Layer | string, to: string, t: number): number {
  const path = pathThroughFollower(follower, to);
  return path ? timeInside(path, t) : Amplitude.mapTime(compIdOf(follower), to, t);
}

interface LayerAtTime {
  layer: Layer;
  time: number;
}

/**
 * A sound can be inside a nested composition. If the clip that shows this composition is cut, its second part shows a
 * copy of the composition, which contains a copy of the sound. Returns the copy of the sound that is heard at time `t`.
 * `follower`: the layer that moves with the sound's loudness, or the id of its composition.
 */
function secondPartOfCutSound(sound: FoundLayer, follower: Layer | string, t: number): LayerAtTime | null {
  const from = compIdOf(follower);
  const to = sound.home.comp.id;
  if (!from || from === to) return null;
  const path = pathThroughFollower(follower, to) ?? Project.compPath(from, to);
  if (!path && !Project.compPath(to, from)) return soundCopyInUnrelatedComp(sound, follower, t);
  let layers = Project.getCompData(from)?.layers ?? [];
  let time = t;
  for (const layerOnPath of path ?? []) {
    const piece = pieceAt(sameOrCopyIn(layerOnPath, layers) ?? layerOnPath, time, layers);
    time = timeInside([piece], time);
    layers = compIn(piece)?.layers ?? [];
  }
  const counterpartLayer = path?.length ? sameOrCopyIn(sound.layer, layers) : undefined;
  return counterpartLayer ? { layer: pieceAt(counterpartLayer, time, layers), time } : null;
}

/**
 * Returns all clips that show a nested composition and were cut from a longer clip. Uses plain loops, because this
 * function runs in every frame.
 */
function nestedClipsThatWereCut(): Layer[] {
  const found: Layer[] = [];
  for (const { layers } of Project.allComps())
    for (const layer of layers) if (layer.pieceOf && hostedComp(layer)) found.push(layer);
  return found;
}

/**
 * Finds the sound with which a layer of another composition moves. If a clip that shows the sound's composition was
 * cut, each part of the clip has its own copy of the sound. Returns the copy that is heard at time `t`.
 *
 * As long as a clip shows the sound's own composition, `t` is used for the copies too, because neither composition contains
 * the other. If that part was deleted, `follower` hears the remaining ones at their own times.
 */
function soundCopyInUnrelatedComp(
  { layer, home }: FoundLayer,
  follower: Layer | string,
  t: number,
): LayerAtTime | null {
  const cutClips = nestedClipsThatWereCut();
  const clipsWithSound = cutClips.filter((clip) => hostedComp(clip) === home.comp.id);
  const partsOfThoseClips = cutClips.filter((clip) =>
    clipsWithSound.some(({ pieceOf }) => pieceOf === clip.pieceOf),
  );
  for (const clip of clipsWithSound.length ? partsOfThoseClips : cutClips) {
    const soundCopy = sameOrCopyIn(layer, compIn(clip)?.layers ?? []);
    const time = clipsWithSound.length ? t : timeFor(follower, hostedComp(clip)!, t);
    if (soundCopy && isActiveAt(soundCopy, time)) return { layer: soundCopy, time };
  }
  return null;
}

/** Returns the layer itself if the list contains it, or else its copy in the list. */
const sameOrCopyIn = (original: Layer, layers: readonly Layer[]): Layer | undefined =>
  layers.find((one) => one === original) ?? layers.find((one) => isCounterpart(one, original));

/** Returns the layers of a composition that store the loudness of a sound. */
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

  valueAt(amplitude, t, follower) {
    const id = typeof amplitude === "string" ? amplitude : amplitude?.id;
    const known = id ? findLayer(id) : null;
    if (!known || !isAmplitude(known.layer)) return 0;
    const found = follower ? copyAround(known, follower) : known;
    if (!found) return 0;
    const { comp, layers } = found.home;
    const time = follower ? timeFor(follower, comp.id, t) : t;
    // `amplitude` may be the id of a clip that was later cut into several clips. Use the clip that is active at this
    // time.
    const layer = typeof amplitude === "string" ? pieceAt(found.layer, time, layers) : found.layer;
    if (isActiveAt(layer, time)) return levelIn(layer, time);
    // The sound's clip has ended. If it lies in a nested composition that was cut in two, the sound may go on in the
    // copy of this composition that the second piece shows.
    const secondPart = follower ? secondPartOfCutSound(found, follower, t) : null;
    return secondPart && isActiveAt(secondPart.layer, secondPart.time)
      ? levelIn(secondPart.layer, secondPart.time)
      : 0;
  },

  mapTime(from, to, t) {
    if (!from || !to || from === to) return t;
    const around = drawnPath(from, to) ?? Project.compPath(to, from);
    if (around?.length) return timeAround(around, t, Project.getCompData(to)!.comp.fps);
    return timeInside(Project.compPath(from, to) ?? [], t);
  },
} satisfies Partial<AmplitudeApi>;
