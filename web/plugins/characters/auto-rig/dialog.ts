/*
 * Lets the user check and start the rigging of a character. `rigDialog` finds the target, waits
 * for its pictures, and makes a plan without changing any layer. If the plan isn't usable, a
 * dialog explains which names are expected; otherwise a form lists the recognized parts. The form
 * writes into one shared `Choice` object, which is read only when the user confirms, and then the
 * layers are rigged.
 */
import { util } from "../../../core/util";
import { FrameStep } from "../../../engine/frame-step/api";
import { UI } from "../../../ui/api";
import { checkLine } from "../../../ui/check-line";
import { OWN_SIDES } from "../../../ui/own-sides";
import { CharRig, type PartName, type RigPlan, type RigTarget, type SkeletonKind } from "../auto-rig-api";
import { finding } from "./find";
import { vocabulary } from "./parts";
import "./dialog.css";

const { h } = util;
const { PARTS, LABEL, OPTIONAL, SKELETONS } = vocabulary;

const TITLE = "Tự động rig nhân vật";
const NOT_FOUND =
  "Không tìm thấy đủ bộ phận có tên chuẩn (cần ít nhất 3, gồm than / hong / dau). Chọn lớp comp của PSD nhân vật, " +
  "hoặc chọn các lớp bộ phận, hoặc mở bố cục nhân vật.";
const NAMES = `Tên chuẩn: ${PARTS.join(", ")} (thêm lớp ẩn "pivot:<tên>" để đặt điểm xoay chính xác).`;

function explain(): void {
  UI.dialog({
    title: TITLE,
    width: 520,
    content: [
      h("p", null, NOT_FOUND),
      h("p", { class: "hint" }, NAMES),
      h("p", { class: "hint" }, OWN_SIDES),
    ],
    buttons: [{ label: "Đóng", primary: true }],
  });
}

function summary({ name }: RigTarget, plan: RigPlan): string {
  const guides = Object.keys(plan.guides).length;
  const worn = plan.worn.size;
  // `others` can include worn layers, so these are taken out to avoid counting a layer twice.
  const others = plan.others.filter((layer) => !plan.worn.has(layer)).length;
  return [
    `"${name}": tìm thấy ${plan.count}/${PARTS.length} bộ phận chuẩn`,
    guides ? `, ${guides} lớp pivot` : "",
    worn ? `, ${worn} lớp khác nằm trên bộ phận (đi theo bộ phận)` : "",
    others ? `, ${others} lớp khác (giữ nguyên)` : "",
    `. Tỉ lệ đầu/người ≈ ${Math.round(plan.headRatio * 100)}%.`,
  ].join("");
}

/**
 * A part is found, optional or missing. For a found one the row also tells whether its joint comes
 * from a pivot layer or was guessed, since guessed joints are the ones worth checking.
 */
function partRow(part: PartName, plan: RigPlan): HTMLElement {
  const found = plan.parts[part];
  const [state, mark, rest] = found
    ? ["found", "✔", found.src === "guide" ? " — điểm pivot" : " — tự đoán"]
    : OPTIONAL.includes(part)
      ? ["optional", "·", " (tuỳ chọn, không có)"]
      : ["missing", "✘", " — THIẾU"];
  return h("li", { class: state }, h("b", null, `${mark} ${part}`), h("span", null, `${LABEL[part]}${rest}`));
}

interface Choice {
  skeleton: SkeletonKind;
  keepAnchors: boolean;
}

function form(target: RigTarget, plan: RigPlan, choice: Choice): HTMLElement {
  const rigged = Object.values(plan.parts).some(({ layer }) => layer.rig);
  // Changes the caller's object: if any part is rigged already, keeping the joints is preset. This
  // has to agree with the check line below, which starts out checked and reports only changes.
  choice.keepAnchors = rigged;
  const kinds = Object.entries(SKELETONS) as [SkeletonKind, string][];
  const fields = h("div", { class: "rig-fields" });
  UI.buildSchema(fields, [{ type: "select", label: "Kiểu khung xương: ", key: "skeleton", options: kinds }], {
    get: (key) => choice[key as keyof Choice],
    set: (key, value) => Object.assign(choice, { [key]: value }),
  });
  const keep = (on: boolean) => {
    choice.keepAnchors = on;
  };
  if (rigged) fields.append(checkLine("Giữ điểm xoay đã chỉnh (rig lại)", true, keep));
  const parts = PARTS.map((part) => partRow(part, plan));
  return h(
    "div",
    null,
    h("p", null, summary(target, plan)),
    fields,
    h("p", { class: "hint" }, OWN_SIDES),
    h("ul", { class: "rig-parts" }, parts),
  );
}

export async function rigDialog(): Promise<void> {
  const target = finding.rigTarget();
  // Has to finish before planning, because the plan depends on where the layers are painted.
  await FrameStep.whenReady(target.layers);
  await CharRig.study(target.layers);
  // The plan is made at the time inside the composition, which differs from the time outside if
  // the composition's layer doesn't start at 0.
  const t = finding.localTime(target.cl);
  const plan = finding.withComp(target.compId, () => CharRig.plan(target.layers, t));
  if (!plan.usable) {
    explain();
    return;
  }
  const choice: Choice = { skeleton: plan.suggest, keepAnchors: false };
  const apply = () => {
    // Uses the target from when the dialog was opened, so the rig applies to the layers that the
    // list showed.
    const report = CharRig.rig({ target, ...choice });
    if (!report.ok) return;
    UI.toast(`${CharRig.reportText(report)}. Chỉnh điểm xoay bằng công cụ Điểm neo (Y).`, "ok");
  };
  UI.dialog({
    title: TITLE,
    width: 560,
    content: form(target, plan, choice),
    buttons: [
      { label: "Hủy" },
      {
        label: "Rig",
        primary: true,
        run(close) {
          close();
          apply();
        },
      },
    ],
  });
}
