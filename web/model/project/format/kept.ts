/**
 * Copies of plain values, as JSON knows them, that share what they have in common. Most of what is compared agrees
 * and is made of tens of thousands of small records, hence the plain loops.
 */

/** Whether a value reads the same as a copy made by `keep`; fields that are undefined count as absent. */
export function reads(value: unknown, kept: unknown): boolean {
  if (typeof value !== "object" || typeof kept !== "object" || value === null || kept === null) {
    return value === kept || (Number.isNaN(value) && Number.isNaN(kept));
  }
  if (Array.isArray(value) || Array.isArray(kept)) return sameList(value, kept);
  return sameRecord(value, kept);
}

/** Compares the fields of two records like `reads`, without the fields named in `aside`. */
export function sameRecord(value: object, kept: object, aside?: ReadonlySet<string>): boolean {
  let more = 0;
  for (const name in value) {
    const field = (value as Record<string, unknown>)[name];
    if (field === undefined || aside?.has(name)) continue;
    const other = (kept as Record<string, unknown>)[name];
    if (field !== other && !reads(field, other)) return false;
    more++;
  }
  for (const _ in kept) more--;
  return more === 0;
}

function sameList(value: unknown, kept: unknown): boolean {
  if (!Array.isArray(value) || !Array.isArray(kept) || value.length !== kept.length) return false;
  for (let i = 0; i < value.length; i++) {
    const part = value[i] ?? null;
    if (part !== kept[i] && !reads(part, kept[i])) return false;
  }
  return true;
}

/**
 * A deep copy that takes over every part of an earlier copy that still reads the same. Nobody may change a copy:
 * many hold it.
 */
export function keep<T>(value: T, before?: unknown): T {
  if (typeof value !== "object" || value === null) return value;
  if (before && reads(value, before)) return before as T;
  if (Array.isArray(value)) {
    const earlier = Array.isArray(before) ? before : [];
    return value.map((part, i) => keep(part ?? null, earlier[i])) as T;
  }
  const earlier = (before ?? {}) as Record<string, unknown>;
  const fields = Object.entries(value).filter(([, field]) => field !== undefined);
  return Object.fromEntries(fields.map(([name, field]) => [name, keep(field, earlier[name])])) as T;
}
