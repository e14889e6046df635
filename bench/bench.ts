/** One line of the table that `npm run bench` prints. */
export interface Bench {
  name: string;
  /** Milliseconds that one run should stay under. */
  goal?: number;
  /** Comes before each run and is not measured. */
  prepare?(): void | Promise<void>;
  run(): unknown;
}
