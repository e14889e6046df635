import { App } from "../../core/app";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { iconEl } from "../../ui/icons";

const ABOUT =
  "Kivrel — ứng dụng dựng video + vẽ 2D chạy độc lập, không cần mạng. Định dạng dự án .kivrel (vẫn mở được tệp .svl cũ).";
const OPEN_ARCHITECTURE =
  "Kiến trúc mở: thêm công cụ, loại lớp, bảng hoặc kiểu xuất chỉ cần một tệp và một dòng trong danh sách nạp của trang. Xem README.md.";

function support(): HTMLElement | null {
  const service = App.Support;
  if (!service) return null;
  const guide = { class: "btn", type: "button", onclick: () => service.guide() };
  return util.h(
    "div",
    { class: "help-support" },
    service.button(),
    util.h("button", guide, iconEl("book"), "Hướng dẫn cài đặt"),
  );
}

export function aboutDialog(): void {
  UI.dialog({
    title: "Giới thiệu",
    width: 420,
    content: util.h(
      "div",
      { class: "help-about" },
      util.h("h2", null, `${App.title} v${App.version}`),
      util.h("p", null, ABOUT),
      util.h("p", { class: "hint" }, OPEN_ARCHITECTURE),
      support(),
    ),
    buttons: [{ label: "Đóng", primary: true }],
  });
}
