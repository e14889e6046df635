import type { Question } from "./api";
import type { Session } from "./session";

const notice = (name: string): Question => ({
  title: "Kivrel",
  message: `Hộp thoại "${name}" đang mở.`,
  detail: "Hãy chọn ở đó trước. Nếu không thấy, hộp thoại có thể nằm sau cửa sổ này.",
  no: "Đóng hộp thoại",
});

/**
 * Covers the page with a notice while the system shows a dialog. The system doesn't keep the dialog in front of the
 * window. After a click on the window, the dialog lies behind it, and without the notice the program would seem to
 * hang.
 */
export class SystemDialog {
  private ending = new AbortController();
  private closed: Promise<unknown> = Promise.resolve();

  /** `receiver`: expression for the object in the page whose functions the host calls. */
  constructor(
    private readonly session: Session,
    private readonly receiver: string,
  ) {}

  /** `show` opens the dialog and must end it when the signal is aborted, as if the user had cancelled it. */
  show<T>(name: string, show: (ended: AbortSignal) => Promise<T>): Promise<T> {
    const { session, receiver } = this;
    const ending = new AbortController();
    this.ending = ending;
    const covered = session.evaluate(`${receiver}.cover(${JSON.stringify(notice(name))})`);
    covered.then(
      () => ending.abort(),
      () => {},
    );
    const uncover = async () => {
      await session.evaluate(`${receiver}.uncover()`);
      // The window got the focus back while its page was covered. Without this command the page would receive no keys
      // until the next click.
      await session.send("Page.bringToFront");
    };
    const answer = show(ending.signal).finally(() => uncover().catch(() => {}));
    this.closed = answer.catch(() => {});
    return answer;
  }

  /** Ends the dialog if one is open. */
  async end(): Promise<void> {
    this.ending.abort();
    await this.closed;
  }
}
