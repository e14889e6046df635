import { presses, tools } from "../core/registry";

tools.add({
  id: "hand",
  label: "Bàn tay (kéo khung xem)",
  icon: "hand",
  shortcut: "H",
  group: "basic",
  order: 20,
  cursor: "grab",
  hint: "Kéo để di chuyển khung xem • cuộn chuột = cuộn dọc, Shift+cuộn = ngang, Ctrl/Alt+cuộn = phóng to/thu nhỏ • giữ Space ở công cụ nào cũng được",
});

presses.add({
  id: "hand",
  order: 50,
  tools: ["hand"],
  press: (event) => event.viewer.grabView(event),
});
