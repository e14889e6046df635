import { setTimeout as pause } from "node:timers/promises";
import type { Pipe } from "./pipe";
import { attachTo, type Session } from "./session";

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

/** Milliseconds to wait for a window. Slow computers need several seconds. */
const OPEN_TIMEOUT_MS = 30_000;

async function failAfterTimeout(): Promise<never> {
  await pause(OPEN_TIMEOUT_MS, undefined, { ref: false });
  throw new Error("Trình duyệt không mở cửa sổ nào");
}

/** Keeps track of the program's own windows. All other windows that the browser opens are closed at once. */
export class Windows {
  /** Callbacks that run when a window has been closed, by the window's id. */
  private readonly closeCallbacks = new Map<string, () => void>();
  private expected: ((targetId: string) => void) | undefined;
  private lastClaim: Promise<unknown> = Promise.resolve();

  constructor(private readonly pipe: Pipe) {
    pipe.on<{ targetInfo: TargetInfo }>("Target.targetCreated", ({ targetInfo }) => this.check(targetInfo));
    pipe.on<{ targetId: string }>("Target.targetDestroyed", ({ targetId }) => {
      this.closeCallbacks.get(targetId)?.();
      this.closeCallbacks.delete(targetId);
    });
  }

  watch(): Promise<unknown> {
    return this.pipe.send("Target.setDiscoverTargets", { discover: true });
  }

  /** Adds a window to the program's own windows. Resolves when the window has been closed. */
  addOwn(targetId: string): Promise<void> {
    return new Promise((gone) => this.closeCallbacks.set(targetId, gone));
  }

  /**
   * Calls `open`, which makes the browser open a window, and connects to that window. `closed` resolves when the
   * window has been closed. Calls run one after another, so that each gets its own window.
   */
  claim(open: () => Promise<unknown>): Promise<{ session: Session; closed: Promise<void> }> {
    const taken = this.lastClaim.then(async () => {
      const found = new Promise<{ targetId: string; closed: Promise<void> }>((done) => {
        this.expected = (targetId) => done({ targetId, closed: this.addOwn(targetId) });
      });
      try {
        await open();
        const { targetId, closed } = await Promise.race([found, failAfterTimeout()]);
        return { session: await attachTo(this.pipe, targetId), closed };
      } finally {
        this.expected = undefined;
      }
    });
    this.lastClaim = taken.catch(() => {});
    return taken;
  }

  private check({ targetId, type, url }: TargetInfo): void {
    if (type !== "page" || this.closeCallbacks.has(targetId) || url.startsWith("devtools://")) return;
    const { expected } = this;
    this.expected = undefined;
    if (expected) expected(targetId);
    else this.pipe.send("Target.closeTarget", { targetId }).catch(() => {});
  }
}
