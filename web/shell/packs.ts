import { App } from "../core/app";
import { reasonOf } from "../core/reasons";
import { withoutAccents } from "../core/text";
import { util } from "../core/util";
import { UI } from "../ui/api";
import { checkLine } from "../ui/check-line";
import { typeFirst } from "../ui/dialog";

/** Files in which users hand on what they have made, several pieces in one. */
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
  /** What the pieces are called: "động tác". */
  pieces: string;
  /** The names of a pack that has none, and of one that the user makes. */
  name: string;
  ownName: string;
  quotes: readonly [string, string];
  /** The id of a pack without a name. */
  nameless: string;
}

type Given = Partial<Record<string, unknown>>;

const { h } = util;

/** A text or a number as a text; empty for everything else. */
export const textOf = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? String(value) : "";

/** The letters and digits of a text, joined by dashes; empty when there are none. */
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

  /** Throws when the object is no such pack. */
  readHead(given: unknown): PackHead {
    const { format, extension, legacy, name, nameless, pieces } = this.kind;
    const raw: Given = util.isRecord(given) ? given : {};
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

  /** The pieces as the pack holds them; throws when there are none. */
  piecesOf(...lists: unknown[]): unknown[] {
    const list = lists.find((one): one is unknown[] => Array.isArray(one) && one.length > 0);
    if (!list) throw new Error(`Gói không có ${this.kind.pieces} nào`);
    return list;
  }

  /** Every piece is known by its pack and a name of its own, so that no pack takes the pieces of another. */
  idOf(packId: string, piece: Given, missing: string): string {
    const own = textOf(piece["id"]) || textOf(piece["slug"]) || bareSlug(textOf(piece["name"])) || missing;
    return own.startsWith(`${packId}:`) ? own : `${packId}:${own.slice(own.lastIndexOf(":") + 1)}`;
  }

  /** Two pieces of one name would be one to whoever applies or deletes them. */
  toldApart<T extends { id: string }>(pieces: readonly T[]): T[] {
    const taken = new Set<string>();
    return pieces.map((piece) => {
      let { id } = piece;
      for (let i = 2; taken.has(id); i++) id = `${piece.id}-${i}`;
      taken.add(id);
      return { ...piece, id };
    });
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

  /** `take` reads the document, stores it and tells `loaded` of it. */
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

  /** Gives the user the file; null when there is nothing in it, or when it did not arrive. */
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

  /** Asks for the pack's name and which pieces go into it. */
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
