export function answerOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** One of the page's databases. It opens at its first use, and each access is a transaction of its own. */
export class Database {
  #opening: Promise<IDBDatabase> | null = null;

  /**
   * `upgrade` creates the object stores, or migrates them from an older version of the database (`from`; 0 for a new
   * database). If it fails, the database stays unchanged.
   */
  constructor(
    readonly name: string,
    readonly version: number,
    readonly upgrade: (database: IDBDatabase, from: number, transaction: IDBTransaction) => void,
  ) {}

  /** Runs a single request on a store. Resolves with its result once the data is written. */
  run<T>(
    store: string,
    mode: "readonly" | "readwrite",
    work: (store: IDBObjectStore) => IDBRequest<T>,
  ): Promise<T> {
    return this.transact([store], mode, (transaction) => answerOf(work(transaction.objectStore(store))));
  }

  /**
   * Runs `work` in one transaction: either all its changes are written, or none. `work` may only await requests of
   * this transaction (`answerOf`). When the promise resolves, the data is on disk.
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
      // Commit explicitly. A page that is being closed no longer sees its requests answered, so an automatic commit
      // would never happen.
      transaction.commit();
      await written;
      return result;
    } catch (error) {
      written.catch(() => {});
      try {
        transaction.abort();
      } catch {
        // `abort` fails if the transaction has already ended. Nothing needs to be undone then.
      }
      throw error;
    }
  }

  /** Opens the database once and returns the shared connection. A closed connection is opened again. */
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
        // Another window with a newer version of the program wants to upgrade the database. It must not wait for this
        // window.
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
