const ORDER = new Intl.Collator("vi", { numeric: true, sensitivity: "base" });

/** As people order files: 2 before 10, whatever the letter case and the accents. */
export const natural = (a: string, b: string): number => ORDER.compare(a, b);
