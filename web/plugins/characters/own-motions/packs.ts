import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { checkLine } from "../../../ui/check-line";
import { typeFirst } from "../../../ui/dialog";
import type { MotionKey, MotionTrack } from "../auto-rig-api";
import type { CustomMotion, MotionPack, OwnMotionsApi } from "../own-motions-api";
import { hasAliasTracks } from "./templates/apply";
import { refreshPresetsPaint } from "./templates/box";
import { loadCustomMotions, persist, slugify, upsert } from "./templates/store";

const { h } = util;
const FORMAT = "SVLMotionPack";
const NAME = "Gói động tác";

type PackHead = Omit<MotionPack, "motions">;
type Given = Partial<Record<string, unknown>>;

const text = (value: unknown, missing = ""): string => (typeof value === "string" && value ? value : missing);
const countOf = (tracks: readonly MotionTrack[]): number =>
  tracks.reduce((sum, track) => sum + ((track?.[2] as readonly MotionKey[])?.length ?? 0), 0);

/** A motion as packs and library files hold it, as one of this library. */
export function normalizePackMotion(pack: PackHead, given: unknown, i: number): CustomMotion {
  const motion: Given = util.isRecord(given) ? given : {};
  const tracks = (Array.isArray(motion["tracks"]) ? motion["tracks"] : []) as MotionTrack[];
  const parametric =
    motion["style"] === "parametric" || Boolean(motion["armAware"]) || hasAliasTracks(tracks);
  const own = text(motion["id"]) || text(motion["slug"]) || slugify(text(motion["name"]));
  const prefix = `${pack.packId}:`;
  return {
    id: own.startsWith(prefix) ? own : prefix + own.slice(own.lastIndexOf(":") + 1),
    name: text(motion["name"], `Động tác ${i + 1}`),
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

function written(motion: CustomMotion): Partial<CustomMotion> {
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

async function documentOf(source: File | string | object): Promise<unknown> {
  if (typeof source === "string") return JSON.parse(source);
  return source instanceof Blob ? JSON.parse(await source.text()) : source;
}

type Packs = Pick<
  OwnMotionsApi,
  | "parseMotionPack"
  | "importMotionPack"
  | "buildMotionPack"
  | "exportMotionPack"
  | "exportMotionPackDialog"
  | "removeMotionPack"
  | "pickMotionPack"
>;

export const packs: Packs = {
  parseMotionPack(document) {
    const given: Given = util.isRecord(document) ? document : {};
    if (given["format"] !== FORMAT) throw new Error("Không phải tệp gói động tác .kivmotion / .svlmotion");
    const pack: PackHead = {
      format: FORMAT,
      version: Number(given["version"]) || 1,
      packId: text(given["packId"]) || (text(given["packName"]) ? slugify(text(given["packName"])) : "goi"),
      packName: text(given["packName"], NAME),
      author: text(given["author"]),
      description: text(given["description"]),
      createdAt: text(given["createdAt"], new Date().toISOString()),
    };
    const list = Array.isArray(given["motions"]) ? given["motions"] : [];
    if (!list.length) throw new Error("Gói không có động tác nào");
    return { pack, motions: list.map((motion, i) => normalizePackMotion(pack, motion, i)) };
  },

  async importMotionPack(source) {
    try {
      const result = packs.parseMotionPack(await documentOf(source));
      const { pack, motions } = result;
      if (!upsert(motions, pack.packId)) return null;
      UI.toast(`Đã nhập gói “${pack.packName}” (${motions.length} động tác)`, "ok");
      refreshPresetsPaint();
      return result;
    } catch (error) {
      UI.toast(`Không nhập được gói động tác: ${reasonOf(error)}`, "error");
      return null;
    }
  },

  buildMotionPack({ ids, packName, packId, author = "Selvaro", description = "" } = {}) {
    const name = packName?.trim() || NAME;
    const chosen = loadCustomMotions().filter(({ id }) => !ids || ids.includes(id));
    return {
      format: FORMAT,
      version: 1,
      packId: packId || slugify(name),
      packName: name,
      author,
      description,
      createdAt: new Date().toISOString(),
      motions: chosen.map(written),
    };
  },

  async exportMotionPack(options) {
    const pack = packs.buildMotionPack(options);
    if (!pack.motions.length) {
      UI.toast("Chưa chọn động tác nào để xuất", "warn");
      return null;
    }
    const file = new Blob([JSON.stringify(pack, null, 2)], { type: "application/json;charset=utf-8" });
    try {
      if (!(await util.download(file, `${util.safeName(slugify(pack.packName))}.kivmotion`))) return null;
    } catch (error) {
      UI.toast(`Không xuất được gói động tác: ${reasonOf(error)}`, "error");
      return null;
    }
    UI.toast(`Đã xuất gói “${pack.packName}” (${pack.motions.length} động tác)`, "ok");
    return pack;
  },

  exportMotionPackDialog() {
    const motions = loadCustomMotions();
    if (!motions.length) {
      UI.toast("Chưa có động tác đã lưu / đã nhập để xuất", "warn");
      return;
    }
    const input = h("input", { type: "text", class: "f-input wide", value: "Gói động tác của tôi" });
    const chosen = new Set(motions.map(({ id }) => id));
    const lines = motions.map(({ id, name, packName }) => {
      const set = (on: boolean) => void (on ? chosen.add(id) : chosen.delete(id));
      return checkLine(packName ? `${name}  —  ${packName}` : name, true, set);
    });
    const hint = "Chọn động tác đưa vào gói (động tác tự lưu và động tác đã nhập từ gói khác).";
    const dialog = UI.dialog({
      title: "Xuất gói động tác (.kivmotion)",
      width: 460,
      content: [UI.row("Tên gói: ", input), h("p", { class: "hint" }, hint), ...lines],
      buttons: [
        { label: "Hủy" },
        {
          label: "Xuất",
          primary: true,
          run(close) {
            close();
            void packs.exportMotionPack({ ids: [...chosen], packName: input.value });
          },
        },
      ],
    });
    typeFirst(dialog, input);
  },

  async removeMotionPack(packId) {
    const list = loadCustomMotions();
    const left = list.filter((motion) => motion.packId !== packId);
    if (left.length < list.length && persist(left)) refreshPresetsPaint();
  },

  async pickMotionPack() {
    const accept = ".kivmotion,.svlmotion,application/json,.json";
    const [file] = await App.pickFiles("file-import-svlmotion", accept, false);
    return file ? packs.importMotionPack(file) : null;
  },
};
