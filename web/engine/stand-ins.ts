import { App } from "../core/app";
import type { Layer, LayerRuntime } from "../core/records";
import { Project } from "../model/project/api";
import { freePlayer } from "../model/project/media";
import type { NestingStep } from "../model/project/within";
import { pauseElement } from "./seeking";

/**
 * A player shows one moment of a clip. Most clips need only one player.
 *
 * If a composition is nested several times, some seconds apart, several moments of its clips are shown at once. But a
 * layer's runtime data (`rt`) has only one media element and one decoded picture. So each further moment gets a
 * stand-in: a copy of the clip's layer with runtime data of its own.
 */
interface Player {
  rt: LayerRuntime;
  /** The time of the clip's composition that this player shows, in seconds. */
  t: number;
  /**
   * Seconds by which `t` is ahead of the time of the outermost composition. They stay the same while the clip plays.
   */
  timeShift: number;
  /**
   * Whether the player isn't needed now. If it belongs to a copy of the clip's layer, `timer` frees it after a while.
   */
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
/** A copy of a layer, which has a media element of its own, is freed if it wasn't needed for this many milliseconds. */
const IDLE_MS = 5000;

/**
 * If a composition is nested several times, several moments of its clips may be shown at once, each by its own player.
 * These are the players of all such clips. The key is the runtime data of the clip's layer, which also belongs to the
 * first player in the list.
 */
const players = new Map<LayerRuntime, Player[]>();

export const isSameTime = (one: ClipPlace, other: ClipPlace): boolean =>
  Math.abs(one.context.t - other.context.t) < SAME_TIME_SECONDS;

/**
 * Returns the difference between the time in the composition of the clip and the time in the outermost composition.
 */
function timeShiftOf({ context, above }: ClipPlace): number {
  let outermost = above;
  while (outermost?.above) outermost = outermost.above;
  return outermost ? context.t - outermost.t : 0;
}

function freeStandIn(layerRt: LayerRuntime, player: Player): void {
  const all = players.get(layerRt)?.filter((one) => one !== player) ?? [];
  if (all.length > 1) players.set(layerRt, all);
  else players.delete(layerRt);
  clearTimeout(player.timer);
  freePlayer(player.rt);
}

function pausePlayer(layerRt: LayerRuntime, player: Player): void {
  if (player.isIdle) return;
  player.isIdle = true;
  const element = player.rt.video ?? player.rt.audio;
  if (element) pauseElement(element);
  if (player.rt !== layerRt) player.timer = setTimeout(freeStandIn, IDLE_MS, layerRt, player);
}

function newPlayer(rt: LayerRuntime): Player {
  return { rt, t: Number.NaN, timeShift: Number.NaN, isIdle: false };
}

/**
 * Chooses a player for each place where a clip is shown. A place that was shown before keeps its player, which then
 * needn't seek.
 */
function choosePlayers(layerRt: LayerRuntime, places: readonly ClipPlace[]): Player[] {
  const currentPlayers = players.get(layerRt) ?? [newPlayer(layerRt)];
  const unused = new Set(currentPlayers);
  const take = (player?: Player) => {
    if (player) unused.delete(player);
    return player;
  };
  const isIn = (place: ClipPlace) => (player: Player) =>
    Math.abs(player.timeShift - timeShiftOf(place)) < SAME_TIME_SECONDS;
  const kept = places.map((place) => take([...unused].find(isIn(place))));
  const chosen = kept.map((player) => player ?? take([...unused][0]) ?? newPlayer({}));
  for (const player of unused) pausePlayer(layerRt, player);
  const all = [...new Set([...currentPlayers, ...chosen])];
  if (all.length > 1) players.set(layerRt, all);
  return chosen;
}

let assignments = 0;

/**
 * Returns how often `assignPlayers` has distributed media elements among clips. If the number has changed, elements may
 * show other times than before.
 */
export const assignmentCount = (): number => assignments;

const withRuntime = (layer: Layer, rt: LayerRuntime): Layer => (rt === layer.rt ? layer : { ...layer, rt });

/**
 * If a composition is nested several times, its clips are shown in several places at once. Returns the layer to draw in
 * each place: the clip's own layer, or a copy of it with its own media element. `places` contains all clips that are
 * needed now, with the places where they are shown.
 */
export function assignPlayers<Place extends ClipPlace>(
  places: ReadonlyMap<Layer, readonly Place[]>,
): [Layer, Place][] {
  assignments++;
  const assigned: [Layer, Place][] = [];
  const noLongerShown = new Set(players.keys());
  for (const [layer, all] of places) {
    noLongerShown.delete(layer.rt);
    if (all.length < 2 && !players.has(layer.rt)) {
      for (const place of all) assigned.push([layer, place]);
      continue;
    }
    const chosen = choosePlayers(layer.rt, all);
    for (const [i, player] of chosen.entries()) {
      clearTimeout(player.timer);
      Object.assign(player, { t: all[i]!.context.t, timeShift: timeShiftOf(all[i]!), isIdle: false });
      assigned.push([withRuntime(layer, player.rt), all[i]!]);
    }
  }
  for (const layerRt of noLongerShown)
    for (const player of players.get(layerRt)!) pausePlayer(layerRt, player);
  return assigned;
}

/**
 * If a composition is nested several times, several moments of its clips may be shown at once: one by the clip's layer,
 * the others by copies of this layer. Returns the layer or the copy that shows the clip at the time `t` of its
 * composition.
 */
export function standInAt(layer: Layer, t: number): Layer {
  const all = players.get(layer.rt)?.filter(({ isIdle }) => !isIdle);
  if (!all?.length) return layer;
  const nearestPlayer = all.reduce((best, one) => (Math.abs(one.t - t) < Math.abs(best.t - t) ? one : best));
  return withRuntime(layer, nearestPlayer.rt);
}

/**
 * Returns the runtime data of all layers, and of their copies. A layer is copied to show several moments of a clip at
 * once. The first player of a clip belongs to the layer itself, so `slice(1)` leaves it out.
 */
export const allRuntimes = (): LayerRuntime[] => [
  ...Project.allLayers().flatMap(({ rt }) => rt ?? []),
  ...[...players.values()].flatMap((all) => all.slice(1).map(({ rt }) => rt)),
];

function freeStandIns(layerRt: LayerRuntime): void {
  for (const player of players.get(layerRt)?.slice(1) ?? []) freeStandIn(layerRt, player);
}

App.on("layer:left", freeStandIns);
// Media elements may lose their decoders when the browser's graphics process restarts. So the copies of layers that
// show further moments of clips are freed with their media elements. They are made again when they are needed.
for (const event of ["media:released", "graphics:restored"] as const)
  App.on(event, () => [...players.keys()].forEach(freeStandIns));
