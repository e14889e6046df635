import type { Question } from "./api";
import type { Session } from "./session";

/**
 * Replaces the browser's question about leaving the page by the program's own question. The browser's question can't
 * be translated or reworded, so it is answered with "stay" at once. If the user then agrees to the program's
 * question, the page is closed or reloaded again, this time without a question.
 */
export class LeaveGuard {
  private reloading = false;
  private confirmed = false;

  constructor(
    private readonly session: Session,
    private readonly ask: (question: Question) => Promise<boolean>,
  ) {}

  watch(question: Question): void {
    this.session.on<{ type: string }>("Page.javascriptDialogOpening", async ({ type }) => {
      if (type !== "beforeunload") return;
      const reload = this.reloading;
      const leave = this.confirmed;
      this.reloading = false;
      await this.session.send("Page.handleJavaScriptDialog", { accept: leave });
      if (leave || !(await this.ask(question))) return;
      this.confirmed = true;
      await (reload ? this.reload() : this.close());
    });
  }

  async reload(): Promise<void> {
    this.reloading = true;
    await this.session.send("Page.reload", { ignoreCache: true });
  }

  /**
   * Call this when a new page has been loaded. The user's permission to close the previous page without saving
   * doesn't count for the new page.
   */
  pageChanged(): void {
    this.reloading = false;
    this.confirmed = false;
  }

  private async close(): Promise<void> {
    await this.session.send("Page.close");
  }
}
