/*
 * Keeps the last used options for loudness keyframes and for links in two stored records. Loading
 * lays the stored values over built-in defaults, and saving lays the given values over the loaded
 * ones, writes the result and returns it. For links, `remember` files a range under the kind of
 * its property, and `defaultsFor` finds it there again.
 */
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import type { AmplitudeApi, Channel, KeysPrefs, LinkPrefs, LinkRange } from "../amplitude-api";
import { LINK_PROPS } from "./targets";

const KEYS = "svl_amp_keys_prefs_v1";
const LINKS = "svl_amp_links_prefs_v1";

const CHANNELS: readonly unknown[] = ["both", "left", "right"] satisfies Channel[];
/**
 * Lowest allowed values. The names also decide which numeric options are taken over at all.
 */
const MIN_VALUES = { smooth: 0, gain: 0.1, fps: 0, tol: 0 };
const DEFAULTS: KeysPrefs = { channel: "both", smooth: 80, gain: 1, fps: 0, tol: 0.5 };

/**
 * Returns the options `known`, in which all valid values of `given` replace the old ones. Stored options may be damaged
 * or come from another version.
 */
function mergedKeyOptions(known: KeysPrefs, given: unknown): KeysPrefs {
  const merged = { ...known };
  if (!util.isRecord(given)) return merged;
  if (CHANNELS.includes(given.channel)) merged.channel = given.channel as Channel;
  for (const [name, minValue] of Object.entries(MIN_VALUES) as [keyof typeof MIN_VALUES, number][]) {
    // Null and empty text are skipped, because `Number` would turn them into 0. Text such as "120"
    // is accepted, and a `gain` of 0 is raised to 0.1.
    const value = given[name] ?? "";
    if (value !== "" && Number.isFinite(Number(value))) merged[name] = Math.max(minValue, Number(value));
  }
  return merged;
}

/**
 * `byProp` is replaced as a whole, so a caller must pass the complete record, as `remember` does.
 * Its entries aren't checked until `defaultsFor` reads them.
 */
function linksWith(known: LinkPrefs, given: unknown): LinkPrefs {
  if (!util.isRecord(given)) return known;
  const { lastProp, lastAmp, byProp } = given;
  return {
    lastProp: typeof lastProp === "string" && lastProp ? lastProp : known.lastProp,
    lastAmp: typeof lastAmp === "string" ? lastAmp : known.lastAmp,
    byProp: util.isRecord(byProp) ? (byProp as LinkPrefs["byProp"]) : known.byProp,
  };
}

const keysPrefs: AmplitudeApi["keysPrefs"] = {
  key: KEYS,
  defaults: DEFAULTS,
  load: () => mergedKeyOptions(DEFAULTS, stored.read(KEYS)),
  save(record) {
    const merged = mergedKeyOptions(keysPrefs.load(), record);
    stored.write(KEYS, merged);
    return merged;
  },
};

const isRange = (range: unknown): range is LinkRange =>
  util.isRecord(range) && Number.isFinite(range.min) && Number.isFinite(range.max);

const linkPrefs: AmplitudeApi["linkPrefs"] = {
  key: LINKS,
  load: () => linksWith({ lastProp: "scale", lastAmp: "", byProp: {} }, stored.read(LINKS)),
  save(record) {
    const merged = linksWith(linkPrefs.load(), record);
    stored.write(LINKS, merged);
    return merged;
  },

  // Pins share one range per axis: `pinX:3` becomes `pinX`, while `posX` stays as it is.
  kind: (prop) => /^pin[XY](?=:)/.exec(prop)?.[0] ?? prop,

  remember({ prop, amp, min, max, thr }) {
    const known = linkPrefs.load();
    if (!prop) return known;
    const range = { min: Number(min), max: Number(max), thr: Number(thr) || 0 };
    const byProp = { ...known.byProp, [linkPrefs.kind(prop)]: range };
    return linkPrefs.save({ lastProp: prop, lastAmp: amp || known.lastAmp, byProp });
  },

  defaultsFor(prop) {
    const known = linkPrefs.load().byProp[linkPrefs.kind(prop)];
    if (isRange(known)) return { min: known.min, max: known.max, thr: Number(known.thr) || 0 };
    // Properties without an entry in `LINK_PROPS`, such as those of pins, start with 0 to -30.
    const [min, max] = LINK_PROPS[prop]?.def ?? [0, -30];
    return { min, max, thr: 0 };
  },
};

export const prefs = { keysPrefs, linkPrefs };
