import { util } from "../core/util";

const isNumber = (value: unknown) => typeof value === "number" && Number.isFinite(value);

/** Whether a value has the same type as the sample: a number, a pair of numbers, and so on. */
function isLike(value: unknown, sample: unknown): boolean {
  if (util.isRecord(sample)) return util.isRecord(value);
  if (!Array.isArray(sample)) return isNumber(sample) ? isNumber(value) : typeof value === typeof sample;
  return Array.isArray(value) && value.length === sample.length && value.every(isNumber);
}

/**
 * Converts 0 and 1 to false and true if the value should be a boolean, like `sample`. Other programs store booleans as
 * numbers.
 */
const asBoolean = (value: unknown, sample: unknown): unknown =>
  typeof sample === "boolean" && (value === 0 || value === 1) ? value === 1 : value;

/**
 * Replaces fields that are missing or have the wrong type by their defaults. One damaged value in a file must not
 * prevent the rest from being opened.
 */
export function mend<T extends object>(record: T, defaults: Partial<T>): T {
  for (const [field, sample] of Object.entries(defaults)) {
    const value = asBoolean(record[field as keyof T], sample);
    Object.assign(record, { [field]: isLike(value, sample) ? value : sample });
  }
  return record;
}

/** Removes fields whose value has another type than the sample. Missing fields and null are allowed. */
export function dropInvalid<T extends object>(record: T, samples: { [K in keyof T]?: unknown }): void {
  for (const [field, sample] of Object.entries(samples)) {
    const value = asBoolean(record[field as keyof T], sample);
    if ((value ?? null) === null) continue;
    if (isLike(value, sample)) Object.assign(record, { [field]: value });
    else delete record[field as keyof T];
  }
}
