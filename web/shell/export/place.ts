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
  chooseLabel: string;
  /**
   * Label of the button that closes the question without saving. By default, it says that the exported file is
   * discarded.
   */
  refuseLabel?: string;
  /** The button that opens the dialog for saving stays disabled until this promise resolves. */
  ready?: Promise<void> | undefined;
  /** Milliseconds after which the question closes without an answer. By default it stays open. */
  timeout?: number;
}

type Answer = "choose" | "refuse" | "none";

/** Asks the user to click a button. Browsers open their dialog for saving only in response to a click. */
function askForClick({
  title,
  text,
  hint,
  chooseLabel,
  refuseLabel,
  ready,
  timeout,
}: Question): Promise<Answer> {
  return new Promise((resolve) => {
    const answer = (chosenAnswer: Answer) => (close: () => void) => {
      resolve(chosenAnswer);
      close();
    };
    const { el, close } = UI.dialog({
      title,
      width: 480,
      modal: true,
      content: [util.h("p", { text }), util.h("p", { class: "hint", text: hint })],
      buttons: [
        { label: refuseLabel ?? "Bỏ tệp vừa xuất", run: answer("refuse") },
        { label: chooseLabel, primary: true, run: answer("choose") },
      ],
      onClose: () => clearTimeout(timer),
    });
    const timer = timeout ? setTimeout(() => answer("none")(close), timeout) : undefined;
    const button = el.querySelector<HTMLButtonElement>(".btn.primary")!;
    button.disabled = Boolean(ready);
    void ready?.then(() => {
      button.disabled = false;
    });
  });
}

/**
 * Asks the user where to save an exported file. Returns null if this browser has no dialog for saving; the file must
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

/** Asks where to save the file instead, after writing it to the chosen place has failed. */
export const otherPlace = (name: string, ext: string, reason: string) =>
  askForPlace(name, ext, {
    title: "Chưa ghi được tệp",
    text: `Không ghi được "${name}": ${reason}.`,
    hint: "Tệp vừa xuất vẫn còn nguyên — hãy chọn nơi khác để lưu.",
    chooseLabel: "Chọn nơi khác...",
  });

/**
 * Milliseconds after which a finished file is downloaded if nobody chooses a place for it. Long exports often end while
 * the user is away, and the computer may shut down before the user is back.
 */
const DOWNLOAD_DELAY_MS = 120_000;

/**
 * Asks the user where to save a file that was just exported. If nobody answers, downloads the file and asks again.
 * Returns "downloaded" if the user is content with the downloaded file.
 */
export async function firstPlace(blob: Blob, name: string): Promise<Place | "refuse" | "downloaded"> {
  const ext = extensionOf(name);
  const chooseLabel = "Chọn nơi lưu...";
  const ready = App.Projects?.isCopying() ? App.Projects.untilAllCopied() : undefined;
  const place = await askForPlace(exportName(name), ext, {
    title: "Đã xuất xong",
    text: `Hãy chọn nơi lưu "${name}".`,
    hint: ready
      ? "Chọn được ngay khi thư viện đã chép xong media của dự án."
      : "Nếu chưa ai chọn, vài phút nữa tệp sẽ tự được tải xuống.",
    chooseLabel,
    ready,
    timeout: DOWNLOAD_DELAY_MS,
  });
  if (place !== "none") return place;
  // Ask again, because browsers don't report whether a download has succeeded.
  await util.download(blob, name);
  const other = await askForPlace(exportName(name), ext, {
    title: "Đã xuất xong",
    text: `Chưa ai chọn nơi lưu nên "${name}" đã được tải xuống, vào thư mục Tải xuống.`,
    hint: "Nếu không thấy tệp ở đó, hãy chọn nơi lưu khác.",
    chooseLabel,
    refuseLabel: "Đóng",
    ready,
  });
  return typeof other === "string" ? "downloaded" : other;
}
