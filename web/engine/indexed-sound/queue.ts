import { currentFile } from "../media/moved";

interface Task {
  file: Blob;
  run: () => Promise<void>;
}

/** Runs tasks that each read a file. Only one runs at a time, so that other work isn't slowed down. */
export class FileQueue {
  readonly #waiting: Task[] = [];
  #isRunning = false;
  #urgent: Blob | undefined;

  /** Runs `work` when all earlier tasks have ended, even if they failed. */
  add<T>(file: Blob, work: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      this.#waiting.push({ file, run: () => work().then(resolve, reject) });
      void this.#runAll();
    });
  }

  /** Makes the task for this file the next one, because the user waits for it. */
  hurry(file: Blob): void {
    this.#urgent = file;
  }

  /** Whether the user waits for the task for this file. */
  isUrgent = (file: Blob): boolean =>
    this.#urgent !== undefined && currentFile(file) === currentFile(this.#urgent);

  async #runAll(): Promise<void> {
    if (this.#isRunning) return;
    this.#isRunning = true;
    while (this.#waiting.length) {
      const urgent = this.#waiting.findIndex(({ file }) => this.isUrgent(file));
      await this.#waiting.splice(Math.max(urgent, 0), 1)[0]!.run();
    }
    this.#isRunning = false;
  }
}
