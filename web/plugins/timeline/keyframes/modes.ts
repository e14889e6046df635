import { App } from "../../../core/app";
import type { KeySpec, MenuPlace } from "../../../core/defs";
import { Anim } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { refresh, selectedKeys } from "../../../panels/timeline/keys/find";

/** The interpolation modes from a keyframe to the next one. */
export const MODES: { mode: Interpolation; menu: MenuPlace; label: string; shortcut?: KeySpec }[] = [
  { mode: "linear", menu: ["anim", 34], label: "Tuyến tính (Linear)" },
  { mode: "ease", menu: ["anim", 30, "line"], label: "Dễ dàng - Easy Ease", shortcut: "F9" },
  { mode: "easeIn", menu: ["anim", 31], label: "Vào chậm (Ease In)", shortcut: "Shift+F9" },
  { mode: "easeOut", menu: ["anim", 32], label: "Ra chậm (Ease Out)", shortcut: "Ctrl+Shift+F9" },
  { mode: "hold", menu: ["anim", 33], label: "Giữ nguyên (Hold)", shortcut: "Ctrl+Alt+H" },
];

export function setMode(mode: Interpolation): void {
  App.edit("Kiểu keyframe", () => {
    for (const { key } of selectedKeys()) Anim.setInterp(key, mode);
  });
  refresh();
}
