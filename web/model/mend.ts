const isNumber = (value: unknown) => typeof value === "number" && Number.isFinite(value);

/** A number like a number, a pair of numbers like a pair, and so on. */
function isLike(value: unknown, sample: unknown): boolean {
  if (!Array.isArray(sample)) return isNumber(sample) ? isNumber(value) : typeof value === typeof sample;
  return Array.isArray(value) && value.length === sample.length && value.every(isNumber);
}

/**
 * Gives fields that are missing or of another kind their default. Files come from strangers, and one damaged value
 * must not keep everything else from being shown and saved.
 */
export function mend<T extends object>(record: T, defaults: Partial<T>): T {
  for (const [field, sample] of Object.entries(defaults)) {
    if (!isLike(record[field as keyof T], sample)) Object.assign(record, { [field]: sample });
  }
  return record;
}
