import { App } from "../core/app";
import type { Layer, LayerRuntime } from "../core/records";
import { Project } from "../model/project/api";
import { freePlayer } from "../model/project/media";
import type { NestingStep } from "../model/project/within";
import { pauseElement } from "./seeking";

/**
 * A player shows a clip at one of its times. Most clips need only one player.
 *
 * If a composition is nested several times, some seconds apart, its clips are shown at several of their times at once.
 * But a layer's runtime data (`rt`) has only one media element and one decoded picture. So each further time gets a
 * stand-in: a copy of the layer with runtime data of its own.
 */
interface Player {
  rt: LayerRuntime;
  /** The time of the clip's composition that this player shows, in seconds. */
  t: number;
  /** `t` minus the time of the outermost composition. This difference stays the same while the clip plays. */
  shift: number;
  /** Whether the player isn't needed now. A stand-in is then freed by `timer`; the layer's own player stays. */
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
/**
 * A stand-in (a layer's copy with a media element of its own) is freed if it wasn't needed for this many milliseconds.
 */
const IDLE_MS = 5000;

/**
 * The players of all clips that are shown at several of their times at once, because their composition is nested
 * several times. The key is the runtime data of the clip's layer. The first player in the list uses the same runtime
 * data.
 */
const players = new Map<LayerRuntime, Player[]>();

export const isSameTime = (one: ClipPlace, other: ClipPlace): boolean =>
  Math.abs(one.context.t - other.context.t) < SAME_TIME_SECONDS;

/**
 * Returns the difference between the time in the composition of the clip and the time in the outermost composition.
 */
function shiftOf({ context, above }: ClipPlace): number {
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
  return { rt, t: Number.NaN, shift: Number.NaN, isIdle: false };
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
    Math.abs(player.shift - shiftOf(place)) < SAME_TIME_SECONDS;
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
      Object.assign(player, { t: all[i]!.context.t, shift: shiftOf(all[i]!), isIdle: false });
      assigned.push([withRuntime(layer, player.rt), all[i]!]);
    }
  }
  for (const layerRt of noLongerShown)
    for (const player of players.get(layerRt)!) pausePlayer(layerRt, player);
  return assigned;
}

/**
 * If a composition is nested several times, its clips may be shown at several times at once, by the clip's layer and by
 * copies of it. Returns the layer or the copy that shows the clip at the time `t` of its composition.
 */
export function standInAt(layer: Layer, t: number): Layer {
  const all = players.get(layer.rt)?.filter(({ isIdle }) => !isIdle);
  if (!all?.length) return layer;
  const nearest = all.reduce((best, one) => (Math.abs(one.t - t) < Math.abs(best.t - t) ? one : best));
  return withRuntime(layer, nearest.rt);
}

/**
 * Returns the runtime data of all layers, and of the copies of layers that show a clip at further times. The first
 * player of a clip is no copy, but the layer itself, so `slice(1)` leaves it out.
 */
export const allRuntimes = (): LayerRuntime[] => [
  ...Project.allLayers().flatMap(({ rt }) => rt ?? []),
  ...[...players.values()].flatMap((all) => all.slice(1).map(({ rt }) => rt)),
];

function freeStandIns(layerRt: LayerRuntime): void {
  for (const player of players.get(layerRt)?.slice(1) ?? []) freeStandIn(layerRt, player);
}

App.on("layer:left", freeStandIns);
// When the browser's graphics process restarts, media elements may lose their decoders. So all copies of layers are
// freed together with their media elements. New copies are made when they are needed.
for (const event of ["media:released", "graphics:restored"] as const)
  App.on(event, () => [...players.keys()].forEach(freeStandIns));
