import { App } from "../core/app";
import type { Layer } from "../core/records";
import { type CommitWork, commitWorks } from "../model/history/api";

declare module "../core/records" {
  interface Layer {
    /** Whether the user has named this text layer. Its name then no longer follows its text. */
    hasOwnName?: boolean;
  }
}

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

interface Named {
  name: string;
  text: string;
}

/** Names a text layer after its text, unless the user has chosen the name. `old`: name and text before the edit. */
function nameByText(layer: Layer, old: Named | undefined): void {
  const { name } = layer;
  const text = textOf(layer);
  if (old?.name === name && old.text === text) return;
  const isRenamed = old !== undefined && old.name !== name;
  if (name === NAMELESS) delete layer.hasOwnName;
  // Older files don't tell whether the user has chosen the name.
  else if (isRenamed || name !== nameFor(old?.text ?? text)) layer.hasOwnName = true;
  if (!layer.hasOwnName) layer.name = nameFor(text);
}

/** Renames text layers in the same undo step that changes their text. */
const work: CommitWork<Map<string, Named>> = {
  id: "text-names",
  order: 15,
  begin: () => new Map(texts().map((layer) => [layer.id, { name: layer.name, text: textOf(layer) }])),
  run(before) {
    for (const layer of texts()) nameByText(layer, before.get(layer.id));
  },
};
commitWorks.add(work);
