import { App } from "../../../core/app";
import { roomLeft } from "../../../projects/store/shortage";
import { UI } from "../../../ui/api";
import { Recorder, type RecordFolder } from "../screen-api";

const CHECK_INTERVAL_MS = 5000;
/**
 * Number of further copies of a recording that the disk must hold while it is saved: a copy with an index, and the
 * saved file. The recorded pieces are deleted only afterwards.
 */
export const COPIES_FOR_SAVING = 2;
/** Bytes of free disk space that the system and the browser need in addition to the copies of the recording. */
const RESERVED_BYTES = 300 * 1_048_576;

export const isFull = (error: unknown): boolean =>
  (error as Partial<Error> | null)?.name === "QuotaExceededError";

/** Whether the disk has room for this many more bytes. Also true if that is unknown. */
export async function hasRoomFor(bytes: number): Promise<boolean> {
  const storage = await App.Projects?.storage?.().catch(() => undefined);
  return !storage || roomLeft(storage) >= bytes;
}

/**
 * Watches the free disk space during a recording. Calls `onNearlyFull` once when the remaining space is only just
 * enough for saving the recording. Returns a function that stops watching.
 */
export function watchDiskSpace(recordedBytes: () => number, onNearlyFull: () => void): () => void {
  const check = async () => {
    if (await hasRoomFor(COPIES_FOR_SAVING * recordedBytes() + RESERVED_BYTES)) return;
    stop();
    onNearlyFull();
  };
  const timer = setInterval(check, CHECK_INTERVAL_MS);
  const stop = () => clearInterval(timer);
  return stop;
}

const TEXT =
  "Ổ đĩa đã đầy nên bản quay chưa được lưu thành tệp. Phần đã quay vẫn còn: hãy dọn bớt chỗ rồi bấm “Lưu lại”, " +
  "hoặc chọn thư mục ở ổ đĩa khác. Nếu để sau, Kivrel hỏi lại ở lần mở tới.";

/**
 * Asks where to save after the disk was full. Resolves with null if the recording should stay in the browser's
 * database.
 */
export function askForOtherFolder(folder: RecordFolder | null): Promise<RecordFolder | null> {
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
