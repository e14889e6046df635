import { App } from "../core/app";
import { reasonOf } from "../core/reasons";
import { withoutAccents } from "../core/text";
import { util } from "../core/util";
import { UI } from "../ui/api";
import { checkLine } from "../ui/check-line";
import { typeFirst } from "../ui/dialog";

/** Common fields of pack files, in which users share several of their own motions or effects. */
export interface PackHead {
  format: string;
  version: number;
  packId: string;
  packName: string;
  author: string;
  description: string;
  createdAt: string;
}

export interface PackChoice {
  ids?: readonly string[];
  packName?: string;
  packId?: string;
  author?: string;
  description?: string;
}

interface PackKind {
  format: string;
  extension: string;
  legacy: string;
  /** Vietnamese name of the pack's items, for example "động tác". */
  pieces: string;
  /** Name that is shown for pack files without a name. A pack file contains motions or effects that users share. */
  name: string;
  /** Suggested name for packs that the user creates. */
  ownName: string;
  /** Opening and closing quotation mark around the pack's name in messages. */
  quotes: readonly [string, string];
  /** Id for pack files without a name. A pack file contains motions or effects that users share. */
  nameless: string;
}

interface MotionOrEffect {
  id: string;
  packId?: string;
}

/** Returns the id of a motion or effect without the id of its pack. */
const idInPack = ({ id }: MotionOrEffect): string => id.slice(id.lastIndexOf(":") + 1);

type UncheckedFields = Partial<Record<string, unknown>>;

const { h } = util;

/** Returns a text or number as text, and an empty string for anything else. */
export const textOf = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? String(value) : "";

/** Returns the letters and digits of a text in lower case and without accents, joined by hyphens. */
const bareSlug = (text: string): string =>
  withoutAccents(text.toLowerCase())
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");

async function documentOf(source: Blob | string | object): Promise<unknown> {
  if (typeof source === "string") return JSON.parse(source);
  return source instanceof Blob ? JSON.parse(await source.text()) : source;
}

export class Packs {
  constructor(private readonly kind: PackKind) {}

  readonly slugify = (text: string): string => bareSlug(text) || `goi-${bareSlug(this.kind.pieces)}`;

  /**
   * Reads the fields that all pack files have, such as name and author. Throws if `given` isn't a pack file of this
   * kind, for example effects instead of motions.
   */
  readHead(given: unknown): PackHead {
    const { format, extension, legacy, name, nameless, pieces } = this.kind;
    const raw: UncheckedFields = util.isRecord(given) ? given : {};
    if (raw["format"] !== format) throw new Error(`Không phải tệp gói ${pieces} .${extension} / .${legacy}`);
    const packName = textOf(raw["packName"]);
    return {
      format,
      version: Number(raw["version"]) || 1,
      packId: textOf(raw["packId"]) || (packName ? this.slugify(packName) : nameless),
      packName: packName || name,
      author: textOf(raw["author"]),
      description: textOf(raw["description"]),
      createdAt: textOf(raw["createdAt"]) || new Date().toISOString(),
    };
  }

  /** Returns the first non-empty list of items. Throws if there is none. */
  piecesOf(...lists: unknown[]): unknown[] {
    const list = lists.find((one): one is unknown[] => Array.isArray(one) && one.length > 0);
    if (!list) throw new Error(`Gói không có ${this.kind.pieces} nào`);
    return list;
  }

  /**
   * Returns the id of a motion or effect from a pack file. The id begins with the pack's id, so that items of
   * different packs never have the same id.
   *
   * `fallback` is used if the item has neither an id nor a name.
   */
  idOf(packId: string, piece: UncheckedFields, fallback: string): string {
    const own = textOf(piece["id"]) || textOf(piece["slug"]) || bareSlug(textOf(piece["name"])) || fallback;
    return own.startsWith(`${packId}:`) ? own : `${packId}:${idInPack({ id: own })}`;
  }

  /** Makes the ids of a pack's items unique by adding numbers to repeated ids. */
  withUniqueIds<T extends { id: string }>(pieces: readonly T[]): T[] {
    const taken = new Set<string>();
    return pieces.map((piece) => {
      let { id } = piece;
      for (let i = 2; taken.has(id); i++) id = `${piece.id}-${i}`;
      taken.add(id);
      return { ...piece, id };
    });
  }

  /**
   * Returns the id under which an imported pack is stored. Packs get their ids from their names, so packs of two people
   * may have equal ids. If the stored pack with this id has no motion or effect in common with the imported one, the
   * imported pack gets another id. Otherwise it is another version of the stored pack, and replaces it.
   *
   * `pieces` are the motions or effects of the imported pack, `stored` those of all stored packs.
   */
  idToStore(packId: string, pieces: readonly MotionOrEffect[], stored: readonly MotionOrEffect[]): string {
    const importedIds = new Set(pieces.map(idInPack));
    const hasOtherVersion = (id: string) =>
      stored.some((piece) => piece.packId === id && importedIds.has(idInPack(piece)));
    const storedPackIds = new Set(stored.map((piece) => piece.packId));
    // Packs whose id is taken get an id with "~" and a number. No pack name leads to such an id, so it can't belong
    // to an unrelated pack.
    const ids = [packId, ...Array.from(storedPackIds, (_, i) => `${packId}~${i + 2}`)];
    return ids.find(hasOtherVersion) ?? ids.find((id) => !storedPackIds.has(id))!;
  }

  newHead({ packName, packId, author = "", description = "" }: PackChoice, missingName: string): PackHead {
    const name = packName?.trim() || missingName;
    return {
      format: this.kind.format,
      version: 1,
      packId: packId || this.slugify(name),
      packName: name,
      author: author || "Selvaro",
      description,
      createdAt: new Date().toISOString(),
    };
  }

  readonly loaded = (pack: PackHead, count: number): void => this.#tell("Đã nhập", pack, count);

  #tell(what: string, { packName }: PackHead, count: number): void {
    const [open, close] = this.kind.quotes;
    UI.toast(`${what} gói ${open}${packName}${close} (${count} ${this.kind.pieces})`, "ok");
  }

  /**
   * Reads a pack file, which contains shared motions or effects, and passes its content to `take`. Errors are shown
   * to the user.
   */
  async load<T>(
    source: Blob | string | object,
    take: (document: unknown) => T | Promise<T>,
  ): Promise<T | null> {
    try {
      return await take(await documentOf(source));
    } catch (error) {
      UI.toast(`Không nhập được gói ${this.kind.pieces}: ${reasonOf(error)}`, "error");
      return null;
    }
  }

  /**
   * Saves motions or effects as a pack file, which users can share. `count` is their number. Resolves with null if
   * there are none, or if the file wasn't saved.
   */
  async save<T extends PackHead>(pack: T, count: number): Promise<T | null> {
    const { pieces, extension } = this.kind;
    if (!count) {
      UI.toast(`Chưa chọn ${pieces} nào để xuất`, "warn");
      return null;
    }
    const file = new Blob([JSON.stringify(pack, null, 2)], { type: "application/json;charset=utf-8" });
    try {
      if (!(await util.download(file, `${util.safeName(this.slugify(pack.packName))}.${extension}`)))
        return null;
    } catch (error) {
      UI.toast(`Không xuất được gói ${pieces}: ${reasonOf(error)}`, "error");
      return null;
    }
    this.#tell("Đã xuất", pack, count);
    return pack;
  }

  /** Asks the user for the name of a new pack and for the items that the pack should contain. */
  choose(
    pieces: readonly { id: string; name: string; packName?: string }[],
    hint: string,
    run: (choice: { ids: string[]; packName: string }) => void,
    suggested = this.kind.ownName,
  ): void {
    const { extension, pieces: what, name } = this.kind;
    const input = h("input", { type: "text", class: "f-input wide", value: suggested });
    const chosen = new Set(pieces.map(({ id }) => id));
    const lines = pieces.map((piece) => {
      const set = (on: boolean) => void (on ? chosen.add(piece.id) : chosen.delete(piece.id));
      return checkLine(piece.packName ? `${piece.name}  —  ${piece.packName}` : piece.name, true, set);
    });
    const dialog = UI.dialog({
      title: `Xuất gói ${what} (.${extension})`,
      width: 460,
      content: [UI.row("Tên gói: ", input), h("p", { class: "hint" }, hint), ...lines],
      buttons: [
        { label: "Hủy" },
        {
          label: "Xuất",
          primary: true,
          run(close) {
            close();
            run({ ids: [...chosen], packName: input.value.trim() || name });
          },
        },
      ],
    });
    typeFirst(dialog, input);
  }

  async pick<T>(take: (file: File) => Promise<T | null>): Promise<T | null> {
    const { extension, legacy } = this.kind;
    const accept = `.${extension},.${legacy},application/json,.json`;
    const [file] = await App.pickFiles(`file-import-${legacy}`, accept, false);
    return file ? take(file) : null;
  }
}
