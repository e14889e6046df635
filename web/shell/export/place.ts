/** Asks the user where to save a finished export. */
import { App } from "../../core/app";
import { extensionOf } from "../../core/formats";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { SaveTarget, type SaveTargetChoice } from "../files/api";
import { exportName } from "./media";

type Place = SaveTargetChoice | null;

interface Question {
  title: string;
  text: string;
  hint: string;
  /** Label of the button that opens the dialog for saving. */
  choose: string;
  /** Label of the button that opens no dialog. Default: the one that gives the file up. */
  refuse?: string;
  /** The button for choosing can be clicked only when this has resolved. */
  ready?: Promise<void> | undefined;
  /** Milliseconds after which the question closes without an answer. By default it stays. */
  patience?: number;
}

type Answer = "choose" | "refuse" | "none";

/** Lets the user click before the dialog for saving opens: browsers show it only then. */
function askForClick({ title, text, hint, choose, refuse, ready, patience }: Question): Promise<Answer> {
  return new Promise((resolve) => {
    const answer = (given: Answer) => (close: () => void) => {
      resolve(given);
      close();
    };
    const { el, close } = UI.dialog({
      title,
      width: 480,
      modal: true,
      content: [util.h("p", { text }), util.h("p", { class: "hint", text: hint })],
      buttons: [
        { label: refuse ?? "Bỏ tệp vừa xuất", run: answer("refuse") },
        { label: choose, primary: true, run: answer("choose") },
      ],
      onClose: () => clearTimeout(timer),
    });
    const timer = patience ? setTimeout(() => answer("none")(close), patience) : undefined;
    const button = el.querySelector<HTMLButtonElement>(".btn.primary")!;
    button.disabled = Boolean(ready);
    void ready?.then(() => {
      button.disabled = false;
    });
  });
}

/**
 * Asks the user for a place for an exported file. Returns null if this browser has no dialog for saving; the file must
 * then be downloaded.
 */
async function askForPlace(
  name: string,
  ext: string,
  question: Question,
): Promise<Place | Exclude<Answer, "choose">> {
  for (;;) {
    const answer = await askForClick(question);
    if (answer !== "choose") return answer;
    const chosen = await SaveTarget.pick(name, ext);
    if (chosen !== "cancel") return chosen;
  }
}

/** Asks for another place because a file couldn't be written. */
export const otherPlace = (name: string, ext: string, reason: string) =>
  askForPlace(name, ext, {
    title: "Chưa ghi được tệp",
    text: `Không ghi được "${name}": ${reason}.`,
    hint: "Tệp vừa xuất vẫn còn nguyên — hãy chọn nơi khác để lưu.",
    choose: "Chọn nơi khác...",
  });

/**
 * Milliseconds after which a finished file is downloaded if nobody chooses a place for it. Long exports often end while
 * the user is away, and the computer may shut down before the user is back.
 */
const PATIENCE_MS = 120_000;

/**
 * Asks the user for the first place of an exported file. Returns "downloaded" if the user was away, so that the file was
 * downloaded, and then wants no other place.
 */
export async function firstPlace(blob: Blob, name: string): Promise<Place | "refuse" | "downloaded"> {
  const ext = extensionOf(name);
  const choose = "Chọn nơi lưu...";
  const ready = App.Projects?.isCopying() ? App.Projects.untilAllCopied() : undefined;
  const place = await askForPlace(exportName(name), ext, {
    title: "Đã xuất xong",
    text: `Hãy chọn nơi lưu "${name}".`,
    hint: ready
      ? "Chọn được ngay khi thư viện đã chép xong media của dự án."
      : "Nếu chưa ai chọn, vài phút nữa tệp sẽ tự được tải xuống.",
    choose,
    ready,
    patience: PATIENCE_MS,
  });
  if (place !== "none") return place;
  // The question stays, because browsers don't report whether a download has succeeded.
  await util.download(blob, name);
  const other = await askForPlace(exportName(name), ext, {
    title: "Đã xuất xong",
    text: `Chưa ai chọn nơi lưu nên "${name}" đã được tải xuống, vào thư mục Tải xuống.`,
    hint: "Nếu không thấy tệp ở đó, hãy chọn nơi lưu khác.",
    choose,
    refuse: "Đóng",
    ready,
  });
  return typeof other === "string" ? "downloaded" : other;
}
