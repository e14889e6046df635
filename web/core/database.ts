/** One of the page's databases, opened at first use. Each access is a transaction of its own. */
export class Database {
  #opening: Promise<IDBDatabase> | null = null;

  /** `upgrade` brings the stores from an older version, 0 for none, to this one. */
  constructor(
    readonly name: string,
    readonly version: number,
    readonly upgrade: (database: IDBDatabase, from: number) => void,
  ) {}

  /** Runs `work` on a store and answers its request once everything is written. */
  async run<T>(
    store: string,
    mode: "readonly" | "readwrite",
    work: (store: IDBObjectStore) => IDBRequest<T>,
  ): Promise<T> {
    const database = await this.#open();
    return new Promise((resolve, reject) => {
      const transaction = database.transaction(store, mode);
      const request = work(transaction.objectStore(store));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error ?? request.error);
    });
  }

  #open(): Promise<IDBDatabase> {
    this.#opening ??= this.#connect().catch((error) => {
      this.#opening = null;
      throw error;
    });
    return this.#opening;
  }

  #connect(): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
      const request = indexedDB.open(this.name, this.version);
      request.onupgradeneeded = ({ oldVersion }) => this.upgrade(request.result, oldVersion);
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
