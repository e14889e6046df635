/*
 * Numbers outgoing commands and uses those numbers to match answers that may arrive in any order.
 * `send` stores a promise's callbacks under a new id, `readChunk` cuts the incoming bytes into
 * messages, and `handleMessage` settles the stored promise or, for a message without an id, calls
 * the event's listeners in the order they were added.
 */
import type { Readable, Writable } from "node:stream";

type Params = Record<string, unknown>;
type Listener = (params: never, sessionId?: string) => void;

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string; code: number };
  sessionId?: string;
}

/**
 * Sends commands to the browser and receives its events, over two private pipes. Each message is JSON text that ends
 * with a zero byte.
 */
export class Pipe {
  private next = 1;
  private readonly waiting = new Map<
    number,
    { done: (value: never) => void; fail: (error: Error) => void }
  >();
  private readonly listeners = new Map<string, Listener[]>();
  /**
   * Bytes of a message whose zero byte hasn't arrived yet.
   */
  private readonly parts: Buffer[] = [];

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    input.on("data", (chunk: Buffer) => this.readChunk(chunk));
    // Both pipes close when the browser ends. `rejectWaiting` then rejects all commands that have no answer yet.
    output.on("error", () => this.rejectWaiting());
    input.on("error", () => this.rejectWaiting());
    input.on("close", () => this.rejectWaiting());
  }

  send<T = unknown>(method: string, params: Params = {}, sessionId?: string): Promise<T> {
    const id = this.next++;
    return new Promise<T>((done, fail) => {
      if (!this.output.writable) return fail(new Error("Trình duyệt đã đóng"));
      this.waiting.set(id, { done, fail });
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  on<T>(event: string, listener: (params: T, sessionId?: string) => void): void {
    const list = this.listeners.get(event) ?? [];
    // Storing a new array keeps a running delivery unchanged: a listener added during an event
    // first hears the next one.
    this.listeners.set(event, [...list, listener as Listener]);
  }

  private readChunk(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      // Bytes are joined before decoding, because a chunk can end inside a multi-byte character.
      // For the chunks `{"id"` and `:1}\0{`, the first is kept, the second completes `{"id":1}`,
      // and `{` stays for later.
      const text = Buffer.concat([...this.parts.splice(0), chunk.subarray(start, end)]).toString();
      start = end + 1;
      this.handleMessage(JSON.parse(text) as Message);
    }
    if (start < chunk.length) this.parts.push(chunk.subarray(start));
  }

  private handleMessage(message: Message): void {
    if (message.id === undefined) {
      for (const listener of this.listeners.get(message.method ?? "") ?? [])
        listener(message.params as never, message.sessionId);
      return;
    }
    const call = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) call?.fail(new Error(message.error.message));
    else call?.done(message.result as never);
  }

  private rejectWaiting(): void {
    // Several pipe events can lead here; once the map is cleared, further calls do nothing.
    for (const { fail } of this.waiting.values()) fail(new Error("Trình duyệt đã đóng"));
    this.waiting.clear();
  }
}
