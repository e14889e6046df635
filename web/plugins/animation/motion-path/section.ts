import { App } from "../../../core/app";
import type { SchemaItem, SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { hasPosition } from "../../../model/layer";
import { UI } from "../../../ui/api";
import { Motion, PROGRESS } from "../motion-path-api";
import { DEFAULTS } from "./follow";

const { h } = util;
const NONE = "— Không (đứng yên) —";
const NOTE =
  'Vị trí được tính theo đường (tốc độ đều) nên bỏ qua Vị trí của chính clip. Keyframe "Tiến độ" chỉnh nhanh/chậm (F9 = Easy Ease).';

const keyOf = ({ layerId, pathId }: { layerId: string; pathId?: string }) => `${layerId}|${pathId}`;

function sourceRow(layer: Layer, port: SectionPort): HTMLElement {
  const paths = Motion.sources(layer);
  const list = port.field.select({
    options: [["", NONE], ...paths.map((path): [string, string] => [keyOf(path), path.label])],
    get() {
      const src = port.getLayer()?.motion?.src;
      return src ? keyOf(src) : "";
    },
    set(key: string) {
      const [currentLayer, path] = [port.getLayer(), paths.find((one) => keyOf(one) === key)];
      if (!currentLayer) return;
      if (path) Motion.attach([currentLayer], path);
      else Motion.detach([currentLayer]);
    },
  });
  return UI.row("Đường đi", port.add(list).el);
}

function progressRow(container: HTMLElement, port: SectionPort): void {
  const field = port.field.number({
    step: 1,
    decimals: 1,
    suffix: "%",
    get: () => Number(Anim.value(port.getLayer()!, PROGRESS, App.state.time)) || 0,
    set: (value: number) =>
      port.edit("Tiến độ đường đi", "mp", (layer) => Anim.setValue(layer, PROGRESS, value)),
  });
  port.animRow(container, PROGRESS, [field], {
    label: "Tiến độ (0–100%)",
    watch: 'Bật/tắt keyframe "Tiến độ"',
  });
}

type Settings = NonNullable<Layer["motion"]>;

interface Setting<T> {
  label: string;
  step: string;
  key: string;
  get(motion: Settings): T;
  set(motion: Settings, value: T): void;
}

const check = (
  label: string,
  step: string,
  key: string,
  field: "orient" | "loop" | "on",
): Setting<boolean> => ({
  label,
  step,
  key,
  get: (motion) => Boolean(motion[field]),
  set: (motion, value) => void (motion[field] = value),
});

const CHECKS = [
  check("Tự xoay theo đường (Auto-orient)", "Auto-orient", "mo", "orient"),
  check("Lặp vòng (tiến độ >100% quay lại đầu)", "Lặp đường đi", "ml", "loop"),
  check("Bật chuyển động theo đường", "Bật/tắt đường đi", "mn", "on"),
];

const shift = (label: string, step: string, key: string, axis: 0 | 1): Setting<number> => ({
  label,
  step,
  key,
  get: ({ offset = DEFAULTS.offset }) => offset[axis],
  set(motion, value) {
    const [x, y] = motion.offset ?? DEFAULTS.offset;
    motion.offset = axis ? [x, value] : [value, y];
  },
});

const NUMBERS: (Setting<number> & Pick<SchemaItem, "suffix">)[] = [
  {
    label: "Lệch xoay (°)",
    step: "Lệch xoay",
    key: "mr",
    suffix: "°",
    get: ({ rotOffset = 0 }) => rotOffset,
    set: (motion, value) => void (motion.rotOffset = value),
  },
  shift("Lệch X (px)", "Lệch X", "mx", 0),
  shift("Lệch Y (px)", "Lệch Y", "my", 1),
];

function boundTo<T>(port: SectionPort, { step, key, get, set }: Setting<T>) {
  return {
    get: () => get(port.getLayer()?.motion ?? {}),
    set: (value: T) => port.edit(step, key, ({ motion }) => motion && set(motion, value)),
  };
}

function build(container: HTMLElement, layer: Layer, port: SectionPort): void {
  const { field } = port;
  container.append(sourceRow(layer, port));
  if (layer.motion) {
    progressRow(container, port);
    for (const one of CHECKS) {
      const box = port.add(field.checkbox(boundTo(port, one)));
      container.append(h("label", { class: "motion-check" }, box.el, one.label));
    }
    for (const one of NUMBERS) {
      const options = { step: 1, decimals: 1, suffix: one.suffix, ...boundTo(port, one) };
      container.append(UI.row(one.label, port.add(field.number(options)).el));
    }
  }
  const attach = field.button({ label: "Gắn từ lựa chọn", run: () => void App.runCommand("motion.attach") });
  attach.el.title = "Chọn clip này + clip có đường dẫn (đang chọn đường đó)";
  const detach = field.button({
    label: "Gỡ",
    run() {
      const currentLayer = port.getLayer();
      if (currentLayer) Motion.detach([currentLayer]);
    },
  });
  container.append(
    h("div", { class: "motion-buttons" }, attach.el, layer.motion && detach.el),
    h("p", { class: "hint" }, NOTE),
  );
}

sections.add({
  id: "motion",
  title: "Theo đường (Motion Path)",
  order: 14,
  collapsed: true,
  appliesTo: hasPosition,
  build,
});
