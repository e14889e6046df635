import { App } from "../../../core/app";
import { askToRestore } from "../../../projects/recovery/question";
import { startSteps } from "../../../shell/start";
import { save } from "./finish";
import { deletePieces, lostRecordings } from "./pieces";

const EXPLANATION = "Khôi phục lưu phần đã quay thành tệp. Bỏ qua sẽ xóa phần đó.";

/** Offers to restore recordings that were never saved as files because of a crash or a full disk. */
async function offerLostRecordings(): Promise<void> {
  const lost = await lostRecordings();
  if (!lost.length) return;
  const times = lost.map(({ start }) => new Date(start).toLocaleString("vi-VN"));
  const text = `Bản quay màn hình chưa kịp lưu thành tệp: ${times.join("; ")}.`;
  const answer = await askToRestore("Khôi phục bản quay", text, [EXPLANATION]);
  if (answer === "discard") await Promise.all(lost.map(({ start }) => deletePieces(start)));
  if (answer !== "restore") return;
  for (const { start, film } of lost) {
    const drop = () => deletePieces(start).then(() => {});
    // While the home screen is shown, no project is open that could receive the recording.
    const importOptions = App.Projects?.homeOpen() ? null : { timeline: false };
    await save({ film, mime: film.type, date: new Date(start), drop }, importOptions);
  }
}

startSteps.add({ id: "lost-recordings", order: 50, run: offerLostRecordings });
