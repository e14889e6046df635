import type { Question } from "./api";
import type { Session } from "./session";

/**
 * Stands between the browser's own leave question and the user. The browser asks in its own words and its own
 * language; it is told to stay at once, our question follows, and on "yes" the page is left again for good.
 */
export class LeaveGuard {
  private reloading = false;
  private decided = false;

  constructor(
    private readonly session: Session,
    private readonly ask: (question: Question) => Promise<boolean>,
  ) {}

  watch(question: Question): void {
    this.session.on<{ type: string }>("Page.javascriptDialogOpening", async ({ type }) => {
      if (type !== "beforeunload") return;
      const reload = this.reloading;
      const leave = this.decided;
      this.reloading = false;
      await this.session.send("Page.handleJavaScriptDialog", { accept: leave });
      if (leave || !(await this.ask(question))) return;
      this.decided = true;
      await (reload ? this.reload() : this.close());
    });
  }

  async reload(): Promise<void> {
    this.reloading = true;
    await this.session.send("Page.reload", { ignoreCache: true });
  }

  /** A new page is asked anew. */
  pageChanged(): void {
    this.reloading = false;
    this.decided = false;
  }

  private async close(): Promise<void> {
    await this.session.send("Page.close");
  }
}
