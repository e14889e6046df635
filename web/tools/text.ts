import { App } from "../core/app";
import { tools } from "../core/registry";
import { Project } from "../model/project/api";

tools.add({
  id: "text",
  label: "Văn bản",
  icon: "text",
  shortcut: "Ctrl+Alt+T",
  group: "basic",
  order: 30,
  cursor: "text",
  hint: "Bấm lên khung xem để tạo văn bản, sửa nội dung ở bảng Thuộc tính",
  onPointerDown(event) {
    if (event.button !== 0) return;
    const { width, height } = App.project.comp;
    const size = Math.round(Math.min(width, height) / 10);
    App.edit("Thêm văn bản", () =>
      Project.addLayer("text", { pos: [event.x, event.y], size, color: App.state.fg, within: true }),
    );
    App.setTool("select");
    App.emit("ui:focus-text", {});
  },
});
