import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { UI } from "../../../../ui/api";
import type { CharHandle } from "../../../characters/auto-rig-api";
import { Skeleton } from "../../skeleton-api";
import { dataOf } from "../figure/joints";

const MIN_DURATION_S = 0.5;

interface Choice {
  motion: string;
  duration: number;
  facing: "left" | "right";
}

function apply({ motion, duration, facing }: Choice): void {
  const skeleton = Skeleton.activeSkel();
  const result =
    skeleton && App.CharRig?.applyMotion?.(Skeleton.proxyChar(skeleton), { motion, duration, facing });
  if (!result) return;
  UI.toast(`Đã tạo "${App.CharRig!.MOTIONS?.[motion]?.label}": ${result.keys} keyframe`, "ok");
  Renderer.request();
}

/**
 * Returns the directions that the user can choose for a motion, each with its label. The likeliest one comes first: a
 * character that isn't seen from the front is drawn looking to the left, unless it is mirrored.
 */
function facingsOf(skeleton: Layer): [Choice["facing"], string][] {
  const right: [Choice["facing"], string] = ["right", "Sang phải"];
  const left: [Choice["facing"], string] = ["left", "Sang trái"];
  if (dataOf(skeleton).view === "front") return [right, left];
  const figure: CharHandle = {
    compId: App.project.comp.id,
    cl: null,
    root: {},
    layers: [],
    parts: {},
    skeleton: "real",
    skel: skeleton,
  };
  const mirrored = App.CharRig?.isCharFlipped?.(figure, App.state.time);
  const [own, other] = mirrored ? [right, left] : [left, right];
  return [[own[0], `${own[1]} (theo hướng bộ xương)`], other];
}

/** Shows the dialog that writes ready-made motions as keyframes of the bones. */
export function motionDialog(): void {
  const skeleton = Skeleton.activeSkel();
  const motions = Object.entries(App.CharRig?.MOTIONS ?? {});
  if (!skeleton || !motions.length) {
    UI.toast("Chưa có bộ xương", "warn");
    return;
  }
  const facings = facingsOf(skeleton);
  const choice: Choice = { motion: motions[0]![0], duration: 4, facing: facings[0]![0] };
  const form = util.h("div", { class: "skel-form" });
  UI.buildSchema(
    form,
    [
      {
        type: "select",
        label: "Chuyển động: ",
        key: "motion",
        options: motions.map(([id, { label }]) => [id, label] as const),
      },
      {
        type: "number",
        label: "Thời lượng: ",
        key: "duration",
        min: MIN_DURATION_S,
        step: 0.5,
        decimals: 1,
        suffix: " giây (từ đầu phát)",
      },
      { type: "select", label: "Hướng: ", key: "facing", options: facings },
    ],
    {
      get: (key) => choice[key as keyof Choice],
      set: (key, value) => Object.assign(choice, { [key]: value }),
    },
  );
  form.append(
    util.h("p", { class: "hint" }, "Tạo keyframe xoay xương (sửa / xóa được). Ctrl+Z để hoàn tác."),
  );
  UI.dialog({
    title: "Chuyển động mẫu cho bộ xương",
    width: 420,
    content: form,
    buttons: [
      { label: "Hủy" },
      {
        label: "Áp dụng",
        primary: true,
        run(close) {
          close();
          apply(choice);
        },
      },
    ],
  });
}
