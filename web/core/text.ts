/** Removes all accents, as people often type without them: "Đầu" becomes "Dau". */
export const withoutAccents = (text: string): string =>
  text.normalize("NFD").replace(/\p{M}/gu, "").replaceAll("đ", "d").replaceAll("Đ", "D");

/**
 * Normalises a name so that it can be compared. macOS stores accents as separate characters, so equal-looking names
 * can differ.
 */
export const nameKey = (name: string): string => name.normalize("NFC");

export const isSameName = (a: string | undefined, b: string | undefined): boolean =>
  a === b || (a !== undefined && b !== undefined && nameKey(a) === nameKey(b));

/**
 * Returns the first item with this name. Exact matches are tried first because they are fast, and expressions search
 * in every frame.
 */
export const findNamed = <T extends { name: string }>(list: readonly T[], name: string): T | undefined =>
  list.find((one) => one.name === name) ?? list.find((one) => isSameName(one.name, name));

const MAX_NAMES = 6;

/**
 * Returns a list of file names as a text: the first `MAX_NAMES` names, followed by the number of the remaining ones.
 */
export function someOf(names: readonly string[]): string {
  const others = names.length > MAX_NAMES ? ` và ${names.length - MAX_NAMES} tệp khác` : "";
  return names.slice(0, MAX_NAMES).join(", ") + others;
}

const MAX_NAME_CHARS = 24;

const shortened = (name: string): string =>
  name.length > MAX_NAME_CHARS ? `${name.slice(0, MAX_NAME_CHARS - 1).trimEnd()}…` : name;

/**
 * Returns the first `maxNames` layer names as a text for messages, followed by the number of the remaining layers.
 */
export function listOfLayers(layers: readonly { name?: string }[], maxNames: number): string {
  const names = layers.slice(0, maxNames).map(({ name }) => `"${shortened(name || "Lớp")}"`);
  const more = layers.length - names.length;
  return names.join(", ") + (more > 0 ? ` và ${more} lớp khác` : "");
}
