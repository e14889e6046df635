import { App } from "../../../core/app";
import { roomLeft } from "../../../projects/store/shortage";
import { UI } from "../../../ui/api";
import { Recorder, type RecordFolder } from "../screen-api";

const LOOK = 5000;
/** What system and browser need beside the recording's file. */
const SPARE = 300 * 1_048_576;

export const isFull = (error: unknown): boolean =>
  (error as Partial<Error> | null)?.name === "QuotaExceededError";

/** Calls back once when the disk has hardly more room than the recording's file will take. */
export function watchRoom(recorded: () => number, tight: () => void): () => void {
  const look = async () => {
    const figures = await App.Projects?.storage?.();
    if (!figures || roomLeft(figures) > recorded() + SPARE) return;
    stop();
    tight();
  };
  const timer = setInterval(() => void look().catch(() => {}), LOOK);
  const stop = () => clearInterval(timer);
  return stop;
}

const TEXT =
  "Ổ đĩa đã đầy nên bản quay chưa được lưu thành tệp. Phần đã quay vẫn còn: hãy dọn bớt chỗ rồi bấm “Lưu lại”, " +
  "hoặc chọn thư mục ở ổ đĩa khác. Nếu để sau, Kivrel hỏi lại ở lần mở tới.";

/** Where to try again after the disk was full; null leaves the recording where it is kept. */
export function askForRoom(folder: RecordFolder | null): Promise<RecordFolder | null> {
  return new Promise((resolve) => {
    const answer =
      (give: () => RecordFolder | null | Promise<RecordFolder | null>) => (close: () => void) => {
        resolve(give());
        close();
      };
    UI.dialog({
      title: "Chưa lưu được bản quay",
      width: 460,
      content: TEXT,
      modal: true,
      buttons: [
        { label: "Để sau", run: answer(() => null) },
        { label: "Chọn thư mục khác…", run: answer(async () => (await Recorder.pickFolder()) ?? folder) },
        { label: "Lưu lại", primary: true, run: answer(() => folder) },
      ],
    });
  });
}
