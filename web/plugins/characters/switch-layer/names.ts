const FILE_NAME_COLLATOR = new Intl.Collator("vi", { numeric: true, sensitivity: "base" });

/** Compares names as people sort files: 2 before 10, ignoring case and accents. */
export const natural = (a: string, b: string): number => FILE_NAME_COLLATOR.compare(a, b);
