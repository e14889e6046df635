/** A time such as "1:30" or "1:02:03,5". */
const CLOCK = /^([-−+]?)(\d+(?::[0-5]?\d){1,2})([.,]\d+)?$/;

/** Returns the seconds of a time such as "1:30", or `NaN` if the text isn't such a time. */
function typedTime(text: string): number {
  const [, sign, clock = "", fraction = ""] = CLOCK.exec(text) ?? [];
  const seconds = clock.split(":").reduce((sum, part) => sum * 60 + Number(part || Number.NaN), 0);
  return (sign === "-" || sign === "−" ? -1 : 1) * (seconds + Number(fraction.replace(",", ".")));
}

/**
 * Reads a number as people write it: "1,5" and "1.5", "1.234,5" and "1,234.5", with or without a unit. "1:30" is a time
 * of 90 seconds. If `whole` is set, a single comma or point before three digits separates thousands. Returns `NaN` if
 * any part of the text can't be understood.
 */
export function typedNumber(text: string, whole = false): number {
  if (text.includes(":")) return typedTime(text.trim());
  const [, minus, digits = ""] = /^\s*([-−+]?)\s*((?:\d|[.,\s]\s*\d|[.,]$)+)/.exec(text.trim()) ?? [];
  const plain = plainDigits(digits.replace(/\s+/g, " "), whole);
  return plain === null ? Number.NaN : Number(`${minus === "−" ? "-" : (minus ?? "")}${plain}`);
}

const THOUSANDS = /^[1-9]\d{0,2}([., ])\d{3}(?:\1\d{3})*$/;

/**
 * Returns the digits with a decimal point and without thousands separators, or null if the text is ambiguous.
 *
 * `whole`: true if a whole number is expected. "1.234" then means 1234, otherwise 1 and a fraction.
 */
function plainDigits(digits: string, whole: boolean): string | null {
  const joined = (text: string) => text.replace(/[., ]/g, "");
  const marks = digits.match(/[., ]/g) ?? [];
  const isGrouped = THOUSANDS.test(digits) && (whole || marks.length > 1 || marks[0] === " ");
  if (isGrouped) return joined(digits);
  const end = digits.search(/[.,]\d*$/);
  if (end < 0) return /^\d+$/.test(digits) ? digits : null;
  const before = digits.slice(0, end);
  const after = digits.slice(end + 1);
  const isKnown = /^\d*$/.test(before) || (THOUSANDS.test(before) && !before.includes(digits[end]!));
  return isKnown && before + after ? `${joined(before) || 0}.${after || 0}` : null;
}
