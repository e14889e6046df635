import { App } from "../core/app";
import type { Layer } from "../core/records";
import { type CommitWork, commitWorks } from "../model/history/api";

const PLACEHOLDER = "Nhập văn bản";
const NAMELESS = "Văn bản";
const MAX_LENGTH = 40;

const textOf = ({ data }: Layer) => String((data as { text?: unknown }).text ?? "");

/** Returns the automatic name of a text layer, which is the beginning of its text. */
export function nameFor(text: string): string {
  const words = text.trim().split("\n")[0]!.replace(/\s+/g, " ").trim();
  if (!words || words === PLACEHOLDER) return NAMELESS;
  return words.length > MAX_LENGTH ? `${words.slice(0, MAX_LENGTH).trimEnd()}…` : words;
}

const texts = () => App.project.layers.filter(({ type }) => type === "text");

/** Renames text layers in the same undo step that changes their text. */
const work: CommitWork<Map<string, string>> = {
  id: "text-names",
  order: 15,
  begin: () => new Map(texts().map((layer) => [layer.id, textOf(layer)])),
  run(before) {
    for (const layer of texts()) {
      const [old, text] = [before.get(layer.id), textOf(layer)];
      const isNamed = layer.name !== NAMELESS && layer.name !== nameFor(old ?? text);
      if (old !== text && !isNamed) layer.name = nameFor(text);
    }
  },
};
commitWorks.add(work);
