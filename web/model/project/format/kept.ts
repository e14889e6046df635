/**
 * Compares and copies plain JSON values. Copies share unchanged parts with earlier copies. The loops are written for
 * speed, since a document consists of tens of thousands of small records.
 */

/** Whether a value equals a copy made by `copyShared`. Undefined fields count as missing. */
export function equalsCopy(value: unknown, kept: unknown): boolean {
  if (typeof value !== "object" || typeof kept !== "object" || value === null || kept === null) {
    return value === kept || (Number.isNaN(value) && Number.isNaN(kept));
  }
  if (Array.isArray(value) || Array.isArray(kept)) return sameList(value, kept);
  return sameRecord(value, kept);
}

/** Tells which fields of a record to ignore: `has` returns true for their names. Usually a `Set` of names. */
export type FieldNames = Pick<ReadonlySet<string>, "has">;

/** Whether two records have equal fields. Fields named in `omitted` are ignored; `kept` must not have them. */
export function sameRecord(value: object, kept: object, omitted?: FieldNames): boolean {
  let more = 0;
  for (const name in value) {
    const field = (value as Record<string, unknown>)[name];
    if (field === undefined) continue;
    const other = (kept as Record<string, unknown>)[name];
    if (field !== other) {
      if (omitted?.has(name)) continue;
      if (!equalsCopy(field, other)) return false;
    }
    more++;
  }
  for (const _ in kept) more--;
  return more === 0;
}

function sameList(value: unknown, kept: unknown): boolean {
  if (!Array.isArray(value) || !Array.isArray(kept) || value.length !== kept.length) return false;
  for (let i = 0; i < value.length; i++) {
    const part = value[i] ?? null;
    if (part !== kept[i] && !equalsCopy(part, kept[i])) return false;
  }
  return true;
}

/**
 * Returns a deep copy that reuses all unchanged parts of an earlier copy. Never modify a copy, because others may
 * contain the same parts.
 */
export function copyShared<T>(value: T, before?: unknown): T {
  if (typeof value !== "object" || value === null) return value;
  if (before && equalsCopy(value, before)) return before as T;
  if (Array.isArray(value)) {
    const earlier = Array.isArray(before) ? before : [];
    return value.map((part, i) => copyShared(part ?? null, earlier[i])) as T;
  }
  const earlier = (before ?? {}) as Record<string, unknown>;
  const fields = Object.entries(value).filter(([, field]) => field !== undefined);
  return Object.fromEntries(fields.map(([name, field]) => [name, copyShared(field, earlier[name])])) as T;
}
