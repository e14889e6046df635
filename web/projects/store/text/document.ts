import type { ProjectJSON, SavedComp, SavedLayer } from "../../../model/project/api";
import { reads } from "../../../model/project/format/kept";

/** The text of one layer or medium. */
export class RecordText {
  readonly length: number;
  #text: string | undefined;

  constructor(readonly record: object) {
    this.#text = JSON.stringify(record);
    this.length = this.#text.length;
  }

  /** Somebody else keeps the text from now on. It is made anew where it is needed here after all. */
  letGo(): void {
    this.#text = undefined;
  }

  toString(): string {
    return this.#text ?? JSON.stringify(this.record);
  }
}

type Part = string | RecordText;

/** Characters. Shorter documents are written more quickly than a worker is told of them. */
export const LONG = 1_000_000;

/** By their places in the document that was written last. */
let known = new Map<string, RecordText>();

/** A record that still reads the same keeps its text. */
function textOf(place: string, record: object): RecordText {
  const before = known.get(place);
  if (before && (record === before.record || reads(record, before.record))) return before;
  const text = new RecordText(record);
  known.set(place, text);
  return text;
}

const placeOf = (compId: string, { id }: SavedLayer): string => `${compId}/${id}`;

/** Writes a layer down before its document is written. A reference stands in the place of its picture. */
export const textOfLayer = (compId: string, layer: SavedLayer): RecordText =>
  textOf(placeOf(compId, layer), layer);

/**
 * The document exactly as `JSON.stringify` writes it, in parts. Most parts of a large project are the same objects as
 * when it was written last.
 */
export class DocumentText {
  readonly parts: Part[] = [];
  readonly length: number;
  readonly #used = new Map<string, RecordText>();

  constructor(json: ProjectJSON) {
    this.#writeComp(json);
    this.length = this.parts.reduce((sum, { length }) => sum + length, 0);
    known = this.#used;
  }

  toString(): string {
    return this.parts.join("");
  }

  #add(part: Part): void {
    const last = this.parts.at(-1);
    if (typeof part === "string" && typeof last === "string") this.parts[this.parts.length - 1] = last + part;
    else this.parts.push(part);
  }

  #addRecord(place: string, record: object): void {
    const text = textOf(place, record);
    this.#used.set(place, text);
    this.#add(text);
  }

  #addList<T>(list: readonly T[], add: (one: T) => void): void {
    this.#add("[");
    list.forEach((one, i) => {
      if (i) this.#add(",");
      add(one);
    });
    this.#add("]");
  }

  /** The document itself is its root composition, with more fields than the others have. */
  #writeComp(saved: SavedComp | ProjectJSON): void {
    let before = "{";
    for (const [name, value] of Object.entries(saved)) {
      if (value === undefined) continue;
      this.#add(`${before}${JSON.stringify(name)}:`);
      before = ",";
      if (name === "layers") {
        const { id } = saved.comp;
        this.#addList(value as SavedLayer[], (layer) => this.#addRecord(placeOf(id, layer), layer));
      } else if (name === "media") {
        this.#addList(value as { id: string }[], (item) => this.#addRecord(item.id, item));
      } else if (name === "comps") this.#addList(value as SavedComp[], (comp) => this.#writeComp(comp));
      else this.#add(JSON.stringify(value));
    }
    this.#add("}");
  }
}
