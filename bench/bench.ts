/** One line of the table that `npm run bench` prints. */
export interface Bench {
  name: string;
  /** Milliseconds that one run should stay under. */
  goal?: number;
  /** Runs that are measured together, for work that varies; the figures are those of one. */
  times?: number;
  /** Comes before each measurement and is not measured. */
  prepare?(): void | Promise<void>;
  run(): unknown;
}
