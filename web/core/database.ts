export function answerOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** One of the page's databases, opened at first use. Each access is a transaction of its own. */
export class Database {
  #opening: Promise<IDBDatabase> | null = null;

  /** `upgrade` brings the stores from an older version, 0 for none, to this one. All of it happens or nothing. */
  constructor(
    readonly name: string,
    readonly version: number,
    readonly upgrade: (database: IDBDatabase, from: number, transaction: IDBTransaction) => void,
  ) {}

  /** Runs `work` on a store and answers its request once everything is written. */
  run<T>(
    store: string,
    mode: "readonly" | "readwrite",
    work: (store: IDBObjectStore) => IDBRequest<T>,
  ): Promise<T> {
    return this.transact([store], mode, (transaction) => answerOf(work(transaction.objectStore(store))));
  }

  /**
   * Does all of `work` or, when anything fails, nothing of it. It may wait for requests of the transaction
   * (`answerOf`) but for nothing else. What is written is on the disk when this answers.
   */
  async transact<T>(
    stores: string[],
    mode: "readonly" | "readwrite",
    work: (transaction: IDBTransaction) => T | Promise<T>,
  ): Promise<T> {
    const database = await this.open();
    const transaction = database.transaction(stores, mode, { durability: "strict" });
    const written = new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error ?? new Error("Huỷ ghi"));
    });
    try {
      const result = await work(transaction);
      // Said aloud, because a page that is being closed does not live to see its requests answered.
      transaction.commit();
      await written;
      return result;
    } catch (error) {
      written.catch(() => {});
      try {
        transaction.abort();
      } catch {
        // It has ended by itself.
      }
      throw error;
    }
  }

  /** The open connection; the same one until it is closed from outside. */
  open(): Promise<IDBDatabase> {
    this.#opening ??= this.#connect().catch((error) => {
      this.#opening = null;
      throw error;
    });
    return this.#opening;
  }

  #connect(): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
      const request = indexedDB.open(this.name, this.version);
      request.onupgradeneeded = ({ oldVersion }) =>
        this.upgrade(request.result, oldVersion, request.transaction!);
      request.onerror = () => reject(request.error);
      request.onsuccess = () => {
        const database = request.result;
        const forget = () => {
          this.#opening = null;
        };
        // Another window with a newer version of the program must not wait for this one.
        database.onversionchange = () => {
          database.close();
          forget();
        };
        database.onclose = forget;
        resolve(database);
      };
    });
  }
}
