import { App } from "../../../core/app";
import { askBack } from "../../../projects/recovery/question";
import { startSteps } from "../../../shell/start";
import { save } from "./finish";
import { forget, lostRecordings } from "./pieces";

const PRICE = "Khôi phục lưu phần đã quay thành tệp. Bỏ qua sẽ xóa phần đó.";

/** Offers the recordings that a crash or a full disk kept from becoming files. */
async function offer(): Promise<void> {
  const lost = await lostRecordings();
  if (!lost.length) return;
  const times = lost.map(({ start }) => new Date(start).toLocaleString("vi-VN"));
  const text = `Bản quay màn hình chưa kịp lưu thành tệp: ${times.join("; ")}.`;
  const answer = await askBack("Khôi phục bản quay", text, [PRICE]);
  if (answer === "discard") await Promise.all(lost.map(({ start }) => forget(start)));
  if (answer !== "restore") return;
  for (const { start, film } of lost) {
    const drop = () => forget(start).then(() => {});
    // Before a project is open there is nothing that the film could be brought into.
    const place = App.Projects?.homeOpen() ? null : { timeline: false };
    await save({ film, mime: film.type, date: new Date(start), drop }, place);
  }
}

startSteps.add({ id: "lost-recordings", order: 50, run: offer });
