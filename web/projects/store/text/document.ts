import type { ProjectJSON, SavedComp, SavedLayer } from "../../../model/project/api";
import { equalsCopy } from "../../../model/project/format/kept";

/** JSON text of one layer or medium. */
export class RecordText {
  readonly length: number;
  #text: string | undefined;

  constructor(readonly record: object) {
    this.#text = JSON.stringify(record);
    this.length = this.#text.length;
  }

  /** Frees the text's memory when the worker has a copy. `toString` makes the text again if the page needs it. */
  letGo(): void {
    this.#text = undefined;
  }

  toString(): string {
    return this.#text ?? JSON.stringify(this.record);
  }
}

type Part = string | RecordText;

/**
 * Documents with at least this many characters are written by a worker. For shorter ones, using a worker takes
 * longer.
 */
export const MIN_WORKER_LENGTH = 1_000_000;

/** JSON texts of the layers and media in the last written document, by their places in the document. */
let lastTexts = new Map<string, RecordText>();

/**
 * Converts a layer or medium to JSON text. If it hasn't changed since the last save, returns the text of the last
 * save. `place`: the position of the layer or medium in the document.
 */
function textOf(place: string, record: object): RecordText {
  const before = lastTexts.get(place);
  if (before && (record === before.record || equalsCopy(record, before.record))) return before;
  const text = new RecordText(record);
  lastTexts.set(place, text);
  return text;
}

const placeOf = (compId: string, { id }: SavedLayer): string => `${compId}/${id}`;

/**
 * Returns the JSON text of a layer in the saved document. `layer` must contain a reference to its picture instead of
 * the picture.
 */
export const textOfLayer = (compId: string, layer: SavedLayer): RecordText =>
  textOf(placeOf(compId, layer), layer);

/**
 * The document as `JSON.stringify` would write it, but in parts. In a large project most parts are unchanged since
 * the last save, so their texts are reused.
 */
export class DocumentText {
  readonly parts: Part[] = [];
  readonly length: number;
  readonly #used = new Map<string, RecordText>();

  constructor(json: ProjectJSON) {
    this.#writeComp(json);
    this.length = this.parts.reduce((sum, { length }) => sum + length, 0);
    lastTexts = this.#used;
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

  /**
   * Writes a composition. The document itself is written the same way: it is the root composition with additional
   * fields.
   */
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
