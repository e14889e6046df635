/*
 * Turns motion packs into stored templates and back. The shared Packs helper handles files,
 * headers and ids, while the functions here fill in what a motion lacks and decide what is
 * written. An import runs from parseMotionPack through storePack to the same list that holds the
 * user's own templates, and the presets are redrawn only after it was stored. An export takes
 * motions from that list and puts a new header in front.
 */
import { Formats } from "../../../core/formats";
import { util } from "../../../core/util";
import { type PackHead, Packs, textOf } from "../../../shell/packs";
import { UI } from "../../../ui/api";
import type { MotionKey, MotionTrack } from "../auto-rig-api";
import type { CustomMotion, MotionPack, OwnMotionsApi, PackResult } from "../own-motions-api";
import { hasAliasTracks } from "./templates/apply";
import { refreshPresetsPaint } from "./templates/box";
import { loadCustomMotions, persist, upsert } from "./templates/store";

const DEFAULT_PACK_NAME = "Gói động tác";

const files = new Packs({
  format: "SVLMotionPack",
  extension: Formats.motionExt,
  legacy: Formats.motionLegacy,
  pieces: "động tác",
  name: DEFAULT_PACK_NAME,
  ownName: "Gói động tác của tôi",
  quotes: ["“", "”"],
  nameless: "goi",
});

type Given = Partial<Record<string, unknown>>;

export const { slugify } = files;

/**
 * Also accepts damaged tracks: a missing track, or one whose third element is a number such as 90,
 * counts as 0.
 */
const countOf = (tracks: readonly MotionTrack[]): number =>
  tracks.reduce((sum, track) => sum + ((track?.[2] as readonly MotionKey[])?.length ?? 0), 0);

/**
 * Refuses nothing, because every field has a fallback. An entry that isn't an object becomes a
 * motion without tracks. A missing or zero dur falls back to period, then to 1 s, and nothing gets
 * shorter than 0.05 s.
 */
function readMotion(pack: PackHead, given: unknown, i: number): CustomMotion {
  const motion: Given = util.isRecord(given) ? given : {};
  const tracks = (Array.isArray(motion["tracks"]) ? motion["tracks"] : []) as MotionTrack[];
  // Older or handwritten packs may lack a style, so arm-aware motions and tracks with alias
  // targets count too. An explicit "custom" still decides the style below, but not armAware and
  // closed.
  const parametric =
    motion["style"] === "parametric" || Boolean(motion["armAware"]) || hasAliasTracks(tracks);
  return {
    id: files.idOf(pack.packId, motion, files.slugify("")),
    name: textOf(motion["name"]) || `Động tác ${i + 1}`,
    dur: Math.max(0.05, Number(motion["dur"]) || Number(motion["period"]) || 1),
    tracks,
    n: Number(motion["n"]) || countOf(tracks),
    facing: motion["facing"] === "left" ? "left" : "right",
    created: Number(motion["created"]) || Date.now(),
    style: parametric && motion["style"] !== "custom" ? "parametric" : "custom",
    armAware: parametric && motion["armAware"] !== false,
    closed: motion["closed"] !== false && (parametric || Boolean(motion["closed"])),
    packId: pack.packId,
    packName: pack.packName,
    packAuthor: pack.author,
    packDescription: pack.description,
  };
}

/**
 * Reads the motions of a file that the user imports, and makes their ids unique. `pack` contains the file's title and
 * author.
 */
const readMotions = (pack: PackHead, list: readonly unknown[]): CustomMotion[] =>
  files.withUniqueIds(list.map((motion, i) => readMotion(pack, motion, i)));

/**
 * Stores the motions of a pack. They replace those of an earlier version of the pack. Returns null if the storage is
 * full.
 */
export function storePack(given: PackHead, list: readonly unknown[]): PackResult | null {
  // Motion ids begin with the pack id, so the list is read twice: first to compare it with what is
  // stored and find the final pack id, then to build the ids with it. A different pack that asks
  // for the same id gets another one.
  const packId = files.idToStore(given.packId, readMotions(given, list), loadCustomMotions());
  const pack = { ...given, packId };
  const motions = readMotions(pack, list);
  return upsert(motions, packId) && { pack, motions };
}

function toPackedMotion(motion: CustomMotion): Partial<CustomMotion> {
  // The pack fields are left out, because the header of the new pack replaces them. Motions stored
  // without a style get one from their tracks.
  const { id, name, dur, tracks, n, facing = "right", style, armAware, closed, created } = motion;
  const alias = hasAliasTracks(tracks);
  return {
    id,
    name,
    dur,
    tracks,
    n,
    facing,
    style: style ?? (alias ? "parametric" : "custom"),
    armAware: Boolean(armAware) || style === "parametric" || alias,
    closed: Boolean(closed) || style === "parametric",
    created,
  };
}

type Members = Pick<
  OwnMotionsApi,
  | "parseMotionPack"
  | "importMotionPack"
  | "buildMotionPack"
  | "exportMotionPack"
  | "exportMotionPackDialog"
  | "removeMotionPack"
  | "pickMotionPack"
>;

export const packs: Members = {
  // Only reads and stores nothing, so a file can be checked without changing the library.
  parseMotionPack(document) {
    const pack = files.readHead(document);
    return { pack, motions: readMotions(pack, files.piecesOf((document as MotionPack).motions)) };
  },

  importMotionPack: (source) =>
    files.load(source, (document) => {
      const { pack, motions } = packs.parseMotionPack(document);
      const result = storePack(pack, motions);
      // Leaves before the success message if the storage is full.
      if (!result) return null;
      files.loaded(pack, motions.length);
      refreshPresetsPaint();
      return result;
    }),

  buildMotionPack({ ids, ...choice } = {}) {
    // Without ids, the pack gets all stored motions, including those from other packs. An empty
    // list selects none.
    const chosen = loadCustomMotions().filter(({ id }) => !ids || ids.includes(id));
    return { ...files.newHead(choice, DEFAULT_PACK_NAME), motions: chosen.map(toPackedMotion) };
  },

  exportMotionPack(choice) {
    const pack = packs.buildMotionPack(choice);
    return files.save(pack, pack.motions.length);
  },

  exportMotionPackDialog() {
    const motions = loadCustomMotions();
    if (!motions.length) {
      UI.toast("Chưa có động tác đã lưu / đã nhập để xuất", "warn");
      return;
    }
    const hint = "Chọn động tác đưa vào gói (động tác tự lưu và động tác đã nhập từ gói khác).";
    files.choose(motions, hint, (choice) => void packs.exportMotionPack(choice));
  },

  async removeMotionPack(packId) {
    const list = loadCustomMotions();
    const left = list.filter((motion) => motion.packId !== packId);
    // An unknown pack id leaves the list as long as before, so nothing is written. The presets are
    // redrawn only if the shorter list could be stored.
    if (left.length < list.length && persist(left)) refreshPresetsPaint();
  },

  pickMotionPack: () => files.pick((file) => packs.importMotionPack(file)),
};
