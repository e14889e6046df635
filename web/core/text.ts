/** The letters without their marks, as people type them in a hurry: "Đầu" is "Dau". */
export const withoutAccents = (text: string): string =>
  text.normalize("NFD").replace(/\p{M}/gu, "").replaceAll("đ", "d").replaceAll("Đ", "D");

/**
 * Names from macOS hold the marks of their letters as letters of their own: they look like others and are others.
 * Whoever looks for a name compares it in this form.
 */
export const nameKey = (name: string): string => name.normalize("NFC");

export const isSameName = (a: string | undefined, b: string | undefined): boolean =>
  a === b || (a !== undefined && b !== undefined && nameKey(a) === nameKey(b));

/** The one of that name; exactly written names are found fast, as expressions ask in every frame. */
export const findNamed = <T extends { name: string }>(list: readonly T[], name: string): T | undefined =>
  list.find((one) => one.name === name) ?? list.find((one) => isSameName(one.name, name));

const NAMED = 6;

/** The first of many names, and how many more there are. */
export function someOf(names: readonly string[]): string {
  const others = names.length > NAMED ? ` và ${names.length - NAMED} tệp khác` : "";
  return names.slice(0, NAMED).join(", ") + others;
}

const LONGEST_NAME = 24;

const short = (name: string): string =>
  name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME - 1).trimEnd()}…` : name;

/** The first names of layers as a message tells them, and how many more there are. */
export function listOfLayers(layers: readonly { name?: string }[], most: number): string {
  const names = layers.slice(0, most).map(({ name }) => `"${short(name || "Lớp")}"`);
  const more = layers.length - names.length;
  return names.join(", ") + (more > 0 ? ` và ${more} lớp khác` : "");
}
