const isNumber = (value: unknown) => typeof value === "number" && Number.isFinite(value);

/** Whether a value has the same type as the sample: a number, a pair of numbers, and so on. */
function isLike(value: unknown, sample: unknown): boolean {
  if (!Array.isArray(sample)) return isNumber(sample) ? isNumber(value) : typeof value === typeof sample;
  return Array.isArray(value) && value.length === sample.length && value.every(isNumber);
}

/**
 * Replaces fields that are missing or have the wrong type by their defaults. One damaged value in a file must not
 * prevent the rest from being opened.
 */
export function mend<T extends object>(record: T, defaults: Partial<T>): T {
  for (const [field, sample] of Object.entries(defaults)) {
    if (!isLike(record[field as keyof T], sample)) Object.assign(record, { [field]: sample });
  }
  return record;
}
