import type { CaptureSource } from "../../../../main/bridge-types";

type Source = Partial<CaptureSource> & { sourceId?: string };

export const isScreen = ({ kind, id, sourceId }: Source): boolean =>
  kind === "screen" || (id || sourceId || "").startsWith("screen:");

/**
 * Whether a window that can be captured belongs to this program. Windows with an unknown id are recognised by their
 * title, which begins with "Kivrel" or contains "Selvaro" (the program's name in project files).
 */
export const isOwnSource = ({ id, own, name = "" }: Source, ownId?: string): boolean =>
  Boolean((ownId && id === ownId) || own) || /^kivrel(?![\p{L}\p{N}_])|selvaro/iu.test(name);

const { compare } = new Intl.Collator("vi");

/** Sorts the sources that can be captured: screens before windows, and each kind by name. */
export const sortSources = <T extends Source>(list: readonly T[]): T[] =>
  [...list].sort((a, b) => Number(isScreen(b)) - Number(isScreen(a)) || compare(a.name ?? "", b.name ?? ""));
