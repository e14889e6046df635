/*
 * Shows the About dialog with the program's title, version and description, and a link to the
 * licence notices. The notices are fetched only when the link is clicked, and appear in a dialog
 * of their own. Buttons for support are added if `App.Support` exists when the dialog opens.
 */
import { App } from "../../core/app";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { iconEl } from "../../ui/icons";

const ABOUT =
  "Kivrel — ứng dụng dựng video + vẽ 2D chạy độc lập, không cần mạng. Định dạng dự án .kivrel (vẫn mở được tệp .svl cũ).";
const OPEN_ARCHITECTURE =
  "Kiến trúc mở: thêm công cụ, loại lớp, bảng hoặc kiểu xuất chỉ cần một tệp và một dòng trong danh sách nạp của trang. Xem README.md.";

const NOTICES = "Giấy phép của các gói đi kèm";

/** Shows the licences of the packages in the program, as these licences require. */
async function noticesDialog(event: Event): Promise<void> {
  // Otherwise the link would also lead the page to the text file, away from the editor.
  event.preventDefault();
  // A failed request becomes null, so that it ends in the same message as an error status.
  const reply = await fetch("notices.txt").catch(() => null);
  const text = reply?.ok ? await reply.text() : "Không đọc được tệp notices.txt.";
  UI.dialog({
    title: NOTICES,
    width: 680,
    content: util.h("pre", { class: "help-notices", tabindex: 0, text }),
    buttons: [{ label: "Đóng", primary: true }],
  });
}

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
      util.h(
        "p",
        { class: "hint" },
        `${OPEN_ARCHITECTURE} `,
        util.h("a", { href: "notices.txt", onclick: noticesDialog }, NOTICES),
      ),
      support(),
    ),
    buttons: [{ label: "Đóng", primary: true }],
  });
}
