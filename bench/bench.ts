/** One line of the table that `npm run bench` prints. */
export interface Bench {
  name: string;
  /** Milliseconds that one run should take at most. */
  goal?: number;
  /** Number of runs that are timed together, for work whose time varies. The table shows the time of a single run. */
  times?: number;
  /** Runs before each measurement and isn't timed. */
  prepare?(): void | Promise<void>;
  run(): unknown;
}
