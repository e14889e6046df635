import { App } from "../../core/app";
import { commands } from "../../core/registry";
import { util } from "../../core/util";
import { Engine } from "../../engine/playback/api";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";

function step(frames: number): void {
  Engine.pause();
  Engine.seek(util.timeOfFrame(util.frameOf(App.state.time) + frames));
}

function fitDuration(): void {
  const end = Math.max(0, ...App.project.layers.map((layer) => Project.layerEnd(layer)));
  if (end > 0) App.edit("Thời lượng bố cục", () => Project.setComp({ duration: end }));
}

commands.add({
  id: "comp.settings",
  menu: ["comp", 10],
  label: "Cài đặt bố cục...",
  shortcut: "Ctrl+K",
  category: "Bố cục",
  run: () => UI.compDialog(),
});
commands.add({
  id: "comp.fitDuration",
  menu: ["comp", 20],
  label: "Đặt thời lượng bố cục = lớp cuối cùng",
  category: "Bố cục",
  run: fitDuration,
});

const play = (id: string, label: string, run: () => void, shortcut?: string) =>
  commands.add({ id, label, shortcut, category: "Phát", run });

play("play.toggle", "Phát / Tạm dừng (mặc định: chạm nhanh Space)", () => Engine.toggle());
play("time.start", "Về đầu", () => Engine.seek(0), "Home");
play("time.end", "Tới cuối", () => Engine.seek(Engine.maxTime()), "End");
play("time.next", "Tiến 1 khung hình", () => step(1), "Right");
play("time.prev", "Lùi 1 khung hình", () => step(-1), "Left");
play("time.next10", "Tiến 10 khung hình", () => step(10), "Shift+Right");
play("time.prev10", "Lùi 10 khung hình", () => step(-10), "Shift+Left");
