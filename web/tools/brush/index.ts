import { tools } from "../../core/registry";
import { frameFollowers } from "../../layers/drawing/api";
import { Brush, type BrushApi } from "./api";
import { samples } from "./engine/sample";
import { parameters, recallShiftSmooth } from "./state";
import { tool } from "./tool";

const members: BrushApi = { ...parameters, ...samples, ...tool };
Object.assign(Brush, members);
recallShiftSmooth();

frameFollowers.add({
  id: "last-end",
  order: 60,
  move({ id }, { pixels }) {
    const end = Brush.lastEnd;
    if (end?.layerId === id) Brush.lastEnd = { layerId: id, x: end.x + pixels.x, y: end.y + pixels.y };
  },
});

tools.add({
  ...Brush.makeTool("brush"),
  id: "brush",
  label: "Cọ vẽ",
  icon: "brush",
  shortcut: "B",
  group: "draw",
  order: 30,
  usesAlt: true,
  options: Brush.optionsFor("brush"),
  hint: 'Kéo để vẽ • Shift: làm mượt (mức = "Độ mượt Shift") • Ctrl: đường thẳng (Ctrl+Shift: khóa góc 15°) • Alt: lấy màu • Alt+Ctrl kéo: đổi cỡ (ngang) / độ cứng (dọc) • iPad: nhấn giữ yên = lấy màu • Space: kéo khung xem',
});

tools.add({
  ...Brush.makeTool("eraser"),
  id: "eraser",
  label: "Tẩy",
  icon: "eraser",
  shortcut: "E",
  group: "draw",
  order: 31,
  // Dragging with Alt and Ctrl changes the eraser's size and hardness. Dragging with Alt alone is left to the viewer,
  // which pans the view.
  usesAlt: ({ ctrlKey, metaKey }) => ctrlKey || metaKey,
  options: Brush.optionsFor("eraser"),
  hint: "Kéo để tẩy lớp vẽ / ảnh PNG đang chọn (ảnh tự thành lớp vẽ) • Shift: mượt • Ctrl: tẩy thẳng • Alt+Ctrl kéo: đổi cỡ / độ cứng tẩy",
});

tools.add({
  id: "line",
  label: "Đường thẳng (đã gộp vào Cọ: giữ Ctrl)",
  icon: "line",
  shortcut: "L",
  group: "draw",
  order: 32,
  hidden: true,
  redirect: "brush",
  hint: "Đường thẳng nay là Cọ vẽ + giữ Ctrl",
});
