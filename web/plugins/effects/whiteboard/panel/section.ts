/*
 * Builds the panel section for one layer: style tiles first, then, if the layer has the effect,
 * its duration, speed, hand and further settings. The builders share one form, through which they
 * read the layer's current state and make undoable changes. Where a display depends on that state,
 * the builder hands the port a refresh function instead of relying on values from the time of
 * building. The tiles differ from the other controls, because they add or remove the whole effect
 * and not just change a setting.
 */
import { App } from "../../../../core/app";
import type { SectionPort } from "../../../../core/defs";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Anim } from "../../../../model/anim/api";
import { isFilm } from "../../../../model/layer";
import { iconEl } from "../../../../ui/icons";
import { Whiteboard } from "../../whiteboard-api";
import { PROP, PROP_LABEL } from "../progress";
import { Form, hint } from "./form";
import { handRow } from "./hand-row";
import { kick, NONE, newTile } from "./tiles";

const { h } = util;

const HINTS: Record<string, string> = {
  image: "Bấm một kiểu để bàn tay vẽ lại ảnh này (tự dò nét, rồi tô màu).",
  drawing: "Bấm một kiểu để bàn tay vẽ lại lớp vẽ này (tự dò nét hoặc phát lại nét đã vẽ, rồi hiện đủ lớp).",
  shape: "Bấm một kiểu để bàn tay vẽ theo đúng đường dẫn của lớp hình (theo thứ tự đường dẫn), rồi tô màu.",
  video:
    "Bấm một kiểu: bàn tay quét qua lại, video hiện dần chỗ tay đã đi qua (video vẫn chạy bình thường, không dò nét).",
};

const SPEEDS = [
  ["Chậm", 0.5],
  ["Vừa", 1],
  ["Nhanh", 2],
] as const;

function buildTiles(form: Form): void {
  const { layer, port, settings } = form;
  const styles = [{ id: NONE, label: "Không", hint: "Gỡ hiệu ứng vẽ tay" }, ...Whiteboard.stylesFor(layer)];
  // Asks the port for the layer at the time of the click, because undo may have replaced the
  // object that the form was built with. Without a layer the click does nothing.
  const press = (id: string) => {
    const shown = port.getLayer();
    if (!shown) return;
    if (id === NONE) Whiteboard.remove(shown);
    else Whiteboard.apply(shown, id);
  };
  const tiles = styles.map(({ id, label, hint: what }) => {
    const picture = newTile(id, settings.hand, isFilm(layer));
    const props = { class: "wb-tile", type: "button", title: `${label} — ${what}`, onclick: () => press(id) };
    return { id, el: h("button", props, picture, h("span", { text: label })) };
  });
  const refresh = () => {
    // A layer without `wb` has no effect, so the tile for removing it is highlighted instead of
    // the style that the settings would name.
    const current = form.now.wb ? form.settings.style : NONE;
    for (const { id, el } of tiles) el.classList.toggle("on", id === current);
  };
  port.add({ refresh });
  form.container.append(
    h(
      "div",
      { class: "wb-tiles" },
      tiles.map(({ el }) => el),
    ),
  );
  // The drawing loop stops by itself some frames after the last tile has left the page, so new
  // tiles must start it again.
  kick();
}

function buildSpeeds(form: Form): void {
  const buttons = SPEEDS.map(([label, speed]) => {
    const title = `Thời lượng theo độ phức tạp của ảnh (${label.toLowerCase()})`;
    const press = () => {
      const seconds = Whiteboard.speedDur(form.now, speed);
      // The last argument also calls `Whiteboard.retime` in the same edit, so that one undo step
      // covers both the duration and the retiming.
      form.change(`Tốc độ vẽ: ${label}`, "dur", (settings) => void (settings.dur = seconds), true);
    };
    return h("button", { class: "btn small", type: "button", title, onclick: press }, label);
  });
  form.row("Tốc độ", buttons);
}

function buildReplay(form: Form): void {
  const { layer, port } = form;
  // This is a function so that the checkbox can ask again on each refresh. The explanation below
  // the row is chosen only once, when the row is built.
  const possible = () => Whiteboard.canReplay(form.now);
  const box = port.field.checkbox({
    // Shows the box as off when replay isn't possible, even if the stored setting is on. The
    // setting itself stays unchanged.
    get: () => possible() && form.settings.replay,
    set: (on: boolean) =>
      form.change(
        on ? "Vẽ tay: theo nét đã vẽ" : "Vẽ tay: tự dò nét",
        "replay",
        (settings) => void (settings.replay = on),
      ),
  });
  port.add(box);
  port.add({ refresh: () => void ((box.input as HTMLInputElement).disabled = !possible()) });
  const text = possible()
    ? `Tắt = tự dò nét như ảnh. Bật = phát lại ${App.StrokeLog?.count(layer)} nét cọ đúng thứ tự đã vẽ, rồi hiện đủ lớp.`
    : "Lớp này không có dữ liệu nét (vẽ trước v1.17.17, ảnh đã tách nền / tẩy thành lớp vẽ) — dùng tự dò nét.";
  form.row("Theo nét đã vẽ", box.el);
  form.container.append(hint(text));
}

function buildProgress(form: Form, body: HTMLElement): void {
  const { port } = form;
  const field = port.field.number({
    ...{ min: 0, max: 100, step: 1, decimals: 0, suffix: " %" },
    get: () => Anim.value(form.now, PROP, App.state.time),
    // Progress is an animated property and not a part of the settings in `wb`, so this edits the
    // layer directly instead of using `form.change`. The field shows the value at the current
    // time.
    set: (value: number) => port.edit(PROP_LABEL, "wb:prog", (layer) => Anim.setValue(layer, PROP, value)),
  });
  const watch = `Bật/tắt keyframe cho "${PROP_LABEL}"`;
  port.animRow(body, PROP, [field], { label: "Tiến độ", watch });
}

/** Adds the settings that are rarely changed. They are folded at first. */
function buildMore(form: Form): void {
  const { container, layer } = form;
  const body = h("div", { hidden: true });
  const head = h(
    "button",
    { class: "sec-head wb-more collapsed", type: "button", "aria-expanded": "false" },
    iconEl("chevron", 12),
    "Tùy chỉnh thêm",
  );
  head.addEventListener("click", () => {
    // `toggle` returns true if the class is now present, which means folded. The body's
    // visibility, the class and the ARIA state therefore follow from one result and can't drift
    // apart.
    body.hidden = head.classList.toggle("collapsed");
    head.setAttribute("aria-expanded", String(!body.hidden));
  });
  container.append(head, body);
  form.field("number", "Cỡ tay", "handSize", { min: 5, max: 200, step: 1, suffix: " %" }, body);
  // A film is uncovered by the sweeping hand, without traced lines or a colouring phase, so these
  // two fields would have no use there. A shape supplies its own paths, so it gets no field for
  // the detail of the tracing.
  if (!isFilm(layer)) {
    form.field("number", "Phần tô màu", "fillPct", { min: 0, max: 95, step: 1, suffix: " %" }, body);
    if (!App.Shape?.isShape(layer))
      form.field("number", "Độ chi tiết", "detail", { min: 0, max: 100, step: 1 }, body);
  }
  const width = { min: 0, max: 50, step: 0.5, decimals: 1, suffix: " px", placeholder: "0 = tự động" };
  form.field("number", "Độ dày nét", "lineW", width, body);
  form.field("color", "Màu nét", "color", {}, body);
  const papers = [
    ["#ffffff", "Bảng trắng"],
    ["", "Không (trong suốt)"],
  ] as const;
  form.field("select", "Nền khi vẽ", "paper", { options: papers }, body);
  buildProgress(form, body);
}

/** Adds a text that tells how many lines an animated hand will draw. */
function buildSummary(form: Form): void {
  const summary = hint();
  const refresh = () => {
    const layer = form.now;
    // Without a plan, the text says that the picture is awaited. The refresh after tracing runs
    // only if this text is still on the page, because the panel may have been rebuilt in the
    // meantime.
    const plan = layer.wb && Whiteboard.plan(layer);
    if (!plan) {
      summary.textContent = "Đang chờ ảnh nạp…";
      // The program still detects the lines in the layer's picture. Update the text when it has finished.
      void layer.rt?.wbTrace?.done.then(() => summary.isConnected && refresh());
      return;
    }
    const count = plan.strokes.length;
    // The order matters: a film's plan is tested first because its number of strokes isn't worth
    // showing, and a replay is named before the general case of detected lines.
    const what = plan.video
      ? "Video hiện dần theo đường tay quét."
      : plan.replay
        ? `Phát lại ${count} nét đã vẽ.`
        : App.Shape?.isShape(layer)
          ? `Vẽ theo ${count} đường dẫn.`
          : `Đã dò ${count} nét.`;
    summary.textContent = `${what} Kéo 2 keyframe "${PROP_LABEL}" trên timeline để đổi lúc bắt đầu / kết thúc.`;
  };
  form.port.add({ refresh });
  form.container.append(summary);
}

export function buildSection(container: HTMLElement, layer: Layer, port: SectionPort): void {
  const form = new Form(container, layer, port);
  buildTiles(form);
  // Without the effect, only the tiles and a hint are shown. The controls below store their
  // changes in `wb`, and the presence of `wb` is what marks a layer as having the effect. A layer
  // type without an entry in `HINTS` gets an empty hint.
  if (!layer.wb) {
    container.append(hint(HINTS[layer.type]));
    return;
  }
  const seconds = { min: 0.2, max: 120, step: 0.1, decimals: 1, suffix: " giây" };
  // The key "dur" makes the form retime the layer after each change, just as the speed buttons do.
  form.field("number", "Thời lượng", "dur", seconds);
  buildSpeeds(form);
  if (layer.type === "drawing") buildReplay(form);
  handRow(form);
  buildMore(form);
  buildSummary(form);
}
