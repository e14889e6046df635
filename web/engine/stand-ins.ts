import { App } from "../core/app";
import type { Layer, LayerRuntime } from "../core/records";
import { Project } from "../model/project/api";
import { freePlayer } from "../model/project/media";
import type { NestingStep } from "../model/project/within";
import { pauseElement } from "./seeking";

/**
 * Stand-ins for clips that are shown at several of their times at once.
 *
 * That happens if a composition is nested several times, some seconds apart, for example as an echo. But a layer's
 * runtime data (`rt`) has only one media element and one decoded picture. So for each further time, a stand-in takes
 * the place of the layer: a copy of the layer with runtime data of its own.
 */
interface Player {
  rt: LayerRuntime;
  /** The time in the clip's composition that this player shows. */
  t: number;
  /** Difference between `t` and the time in the outermost composition. It stays the same while the clip plays. */
  shift: number;
  /** Whether the player isn't needed now. A stand-in is freed by `timer` then. */
  isIdle: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

/** One of the places in which a clip is shown. `above`: the composition layer that contains it. */
export interface ClipPlace {
  context: { t: number };
  above: NestingStep | null;
}

/** Times that differ by less than this many seconds are equal, apart from rounding. */
const SAME_TIME_SECONDS = 0.001;
/** A stand-in that wasn't needed for this many milliseconds is freed. */
const IDLE_MS = 5000;

/**
 * The players of each clip that has needed a stand-in, by the layer's own runtime data. The first player is the layer
 * itself.
 */
const players = new Map<LayerRuntime, Player[]>();

export const isSameTime = (one: ClipPlace, other: ClipPlace): boolean =>
  Math.abs(one.context.t - other.context.t) < SAME_TIME_SECONDS;

function shiftOf({ context, above }: ClipPlace): number {
  let outermost = above;
  while (outermost?.above) outermost = outermost.above;
  return outermost ? context.t - outermost.t : 0;
}

function free(own: LayerRuntime, player: Player): void {
  const all = players.get(own)?.filter((one) => one !== player) ?? [];
  if (all.length > 1) players.set(own, all);
  else players.delete(own);
  clearTimeout(player.timer);
  freePlayer(player.rt);
}

function rest(own: LayerRuntime, player: Player): void {
  if (player.isIdle) return;
  player.isIdle = true;
  const element = player.rt.video ?? player.rt.audio;
  if (element) pauseElement(element);
  if (player.rt !== own) player.timer = setTimeout(free, IDLE_MS, own, player);
}

function newPlayer(rt: LayerRuntime): Player {
  return { rt, t: Number.NaN, shift: Number.NaN, isIdle: false };
}

/**
 * Chooses a player for each place. A clip that goes on in the same place keeps its player, so that it needn't seek.
 */
function choosePlayers(own: LayerRuntime, places: readonly ClipPlace[]): Player[] {
  const known = players.get(own) ?? [newPlayer(own)];
  const unused = new Set(known);
  const take = (player?: Player) => {
    if (player) unused.delete(player);
    return player;
  };
  const isIn = (place: ClipPlace) => (player: Player) =>
    Math.abs(player.shift - shiftOf(place)) < SAME_TIME_SECONDS;
  const kept = places.map((place) => take([...unused].find(isIn(place))));
  const chosen = kept.map((player) => player ?? take([...unused][0]) ?? newPlayer({}));
  for (const player of unused) rest(own, player);
  const all = [...new Set([...known, ...chosen])];
  if (all.length > 1) players.set(own, all);
  return chosen;
}

let latestCast = 0;

/**
 * Returns a number that changes with each call of `castPlaces`. The media elements that were chosen before may then
 * have moved to other times.
 */
export const castNumber = (): number => latestCast;

const withRuntime = (layer: Layer, rt: LayerRuntime): Layer => (rt === layer.rt ? layer : { ...layer, rt });

/**
 * Returns for each place of a clip the layer that is shown there: the layer itself, or a stand-in. `places` contains
 * all clips that are needed now, each with the places where it has different times.
 */
export function castPlaces<Place extends ClipPlace>(
  places: ReadonlyMap<Layer, readonly Place[]>,
): [Layer, Place][] {
  latestCast++;
  const cast: [Layer, Place][] = [];
  const left = new Set(players.keys());
  for (const [layer, all] of places) {
    left.delete(layer.rt);
    if (all.length < 2 && !players.has(layer.rt)) {
      for (const place of all) cast.push([layer, place]);
      continue;
    }
    const chosen = choosePlayers(layer.rt, all);
    for (const [i, player] of chosen.entries()) {
      clearTimeout(player.timer);
      Object.assign(player, { t: all[i]!.context.t, shift: shiftOf(all[i]!), isIdle: false });
      cast.push([withRuntime(layer, player.rt), all[i]!]);
    }
  }
  for (const own of left) for (const player of players.get(own)!) rest(own, player);
  return cast;
}

/** Returns the layer or the stand-in that shows the clip at the time `t` of its composition. */
export function standInAt(layer: Layer, t: number): Layer {
  const all = players.get(layer.rt)?.filter(({ isIdle }) => !isIdle);
  if (!all?.length) return layer;
  const nearest = all.reduce((best, one) => (Math.abs(one.t - t) < Math.abs(best.t - t) ? one : best));
  return withRuntime(layer, nearest.rt);
}

/** Returns the runtime data of all layers and their stand-ins. */
export const allRuntimes = (): LayerRuntime[] => [
  ...Project.allLayers().flatMap(({ rt }) => rt ?? []),
  ...[...players.values()].flatMap((all) => all.slice(1).map(({ rt }) => rt)),
];

function freeAll(own: LayerRuntime): void {
  for (const player of players.get(own)?.slice(1) ?? []) free(own, player);
}

App.on("layer:left", freeAll);
// When the browser's graphics process restarts, media elements may have lost their decoders.
for (const event of ["media:released", "graphics:restored"] as const)
  App.on(event, () => [...players.keys()].forEach(freeAll));
