/*
 * Lets the user pair a layer that has sound with a layer that has mouth pictures, then starts the
 * analysis that writes the mouth keyframes. A single mutable `Choice` carries the state: the form
 * fields write into it, and `start` reads it once the user confirms. `dialog` first collects the
 * usable layers of the open composition; if either kind is missing, it shows a message instead of
 * the form. After a successful run, the user is warned if the same sound also plays in a
 * composition around this one.
 */
import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import type { Composition, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { hasSound } from "../../../model/layer";
import { eachClipOnce, isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { walkWithin } from "../../../model/project/within";
import { UI } from "../../../ui/api";
import { LipSync, type LipSyncOptions, type MouthShapeMap } from "../lip-sync-api";
import { canShowMouthShapes, picturesOf } from "./mouths";

const SINGLE_PICTURE_NOTE =
  "Mọi khẩu hình đang dùng cùng một hình: miệng sẽ không cử động. Hãy chọn hình khác nhau cho các khẩu hình.";
const DEFAULT_SENSITIVITY = 0.12;
const DEFAULT_MIN_HOLD_FRAMES = 2;

/**
 * The form accessor reads and writes these fields by name, so they must match the `key` values of
 * the schemas in `formFor`. `source` and `target` hold layer ids, not layers; the layers are
 * looked up again when needed.
 */
interface Choice {
  source: string;
  target: string;
  map: MouthShapeMap;
  sens: number;
  minHold: number;
  replace: boolean;
}

/**
 * A layer with sound but without a medium is left out. `warnHeardTwice` also relies on the medium
 * id to recognise the same speech elsewhere.
 */
const isSource = (layer: Layer): boolean => hasSound(layer) && Boolean(layer.data.mediaId);

const named = (layers: readonly Layer[]) => layers.map(({ id, name }) => [id, name] as const);

/**
 * The stored value counts from 0 and the visible label from 1: an unnamed first picture gives `[0,
 * "1. Hình"]`.
 */
const pictureList = (layer: Layer | null): [number, string][] =>
  picturesOf(layer).map(({ name }, i) => [i, `${i + 1}. ${name || "Hình"}`]);

/**
 * Fills the form in which the user chooses a picture for each mouth shape. The names of the pictures give the first
 * suggestion.
 */
function fillShapes(container: HTMLElement, choice: Choice): void {
  const layer = App.getLayer(choice.target);
  // Picture indexes belong to one target, so a new target discards the user's earlier picks and
  // starts from a fresh guess.
  choice.map = LipSync.guessMap(layer);
  const singlePictureNote = util.h("p", { class: "lip-still" }, SINGLE_PICTURE_NOTE);
  const updateNote = () => {
    // Counts distinct pictures: indexes 0, 0, 0, 0, 0 give a set of size 1 and show the note,
    // while a single differing index gives 2 and hides it.
    singlePictureNote.hidden = new Set(Object.values(choice.map)).size > 1;
  };
  const rows = LipSync.VIS.map(({ id, label }) => {
    const list = UI.field.select({
      options: pictureList(layer),
      get: () => choice.map[id],
      set(value: string) {
        // The list delivers text. Without the conversion, "0" and 0 would count as two different
        // pictures in `updateNote`.
        choice.map[id] = Number(value);
        updateNote();
      },
    });
    return UI.row(`${label}: `, list.el);
  });
  updateNote();
  container.replaceChildren(...rows, singlePictureNote);
}

async function start({ source, target, ...options }: Choice & LipSyncOptions): Promise<void> {
  UI.toast("Đang phân tích âm thanh...");
  try {
    // `||` rather than `??` makes a 0 or NaN from a number field fall back to the default as well.
    const { keys } = await LipSync.run(App.getLayer(source), App.getLayer(target), {
      ...options,
      sens: options.sens || DEFAULT_SENSITIVITY,
      minHold: options.minHold || DEFAULT_MIN_HOLD_FRAMES,
    });
    UI.toast(`Đã tạo ${keys} keyframe khẩu hình — sửa tay trong timeline / bảng Thuộc tính`, "ok");
    warnHeardTwice(App.getLayer(source));
  } catch (error) {
    console.warn("[Khẩu hình]", error);
    UI.toast(`Không khớp được: ${reasonOf(error)}`, "error");
  }
}

function formFor(choice: Choice, sources: readonly Layer[], mouths: readonly Layer[]): HTMLElement {
  const { h } = util;
  const shapes = h("div", { class: "lip-shapes" });
  const before = h("div");
  const after = h("div");
  const accessor = {
    get: (key: string) => choice[key as keyof Choice],
    set(key: string, value: unknown) {
      // The new target must be stored first, because `fillShapes` reads `choice.target`.
      Object.assign(choice, { [key]: value });
      if (key === "target") fillShapes(shapes, choice);
    },
  };
  const layers = [
    { type: "select", label: "Âm thanh: ", key: "source", options: named(sources) },
    { type: "select", label: "Lớp đổi hình (miệng): ", key: "target", options: named(mouths) },
  ];
  const limits = [
    { type: "number", label: "Ngưỡng im lặng (0..1): ", key: "sens", min: 0.01, max: 0.9, step: 0.01 },
    { type: "number", label: "Giữ tối thiểu (khung): ", key: "minHold", min: 1, max: 12, step: 1 },
  ];
  UI.buildSchema(before, layers, accessor);
  UI.buildSchema(after, limits, accessor);
  fillShapes(shapes, choice);
  const replace = UI.field.checkbox({
    get: () => choice.replace,
    set: (on: boolean) => void (choice.replace = on),
  });
  return h(
    "div",
    { class: "lip-form" },
    before,
    h("p", { class: "hint" }, "Khẩu hình → hình:"),
    shapes,
    after,
    h("label", { class: "lip-replace" }, replace.el, "Thay keyframe cũ trong đoạn"),
  );
}

const MOVE_HINT =
  "Đặt đầu phát vào đầu lời nói, chọn lớp âm thanh rồi Ctrl+C; mở bố cục có miệng (nhấp đúp lớp nhân vật), Ctrl+V rồi " +
  "khớp ở đó. Khớp xong phải xóa hoặc tắt tiếng lớp âm thanh vừa dán, nếu không lời nói sẽ nghe hai lần.";

/**
 * Returns a layer of the open composition that shows another composition with a mouth inside; null if there is none.
 */
function mouthInside(): Layer | null {
  let found: Layer | null = null;
  // The value returned for a layer reaches the layers inside it as `host`. At the top level there
  // is no host, so the layer itself is returned; deeper down `host ?? layer` keeps passing on the
  // outermost one. The result is therefore a layer the user can see in the open composition, even
  // if the mouth is nested several levels deep.
  walkWithin<Layer | null>({ layers: App.project.layers, t: 0 }, null, (layer, _, host) => {
    if (host && canShowMouthShapes(layer)) found ??= host;
    return host ?? layer;
  });
  return found;
}

/** Returns a composition that shows the open one and contains a layer for which `has` is true. */
function outerCompWith(has: (layer: Layer) => boolean): Composition | undefined {
  const { id } = App.project.comp;
  const around = Project.allComps().filter((data) => data.id !== id && Project.compUses(data.id, id));
  return around.find(({ layers }) => layers.some(has))?.comp;
}

/** Warns that speech which was copied into this composition can still be heard in the outer composition as well. */
function warnHeardTwice(source: Layer | null): void {
  if (!source || source.muted) return;
  // The copy is recognised by its medium, since a pasted layer need not share the id or name of
  // the original. Muted layers don't count.
  const heard = outerCompWith(
    (one) => !one.muted && isSource(one) && one.data.mediaId === source.data.mediaId,
  );
  if (!heard) return;
  const both = `lời nói sẽ nghe hai lần, vì nó cũng có ở “${heard.name}”`;
  UI.toast(`Giờ hãy xóa hoặc tắt tiếng lớp “${source.name}” ở đây, nếu không ${both}.`, "warn");
}

/**
 * Tells the user that the open composition has no layer with speech or no layer with mouth shapes. If the missing
 * layer lies in a composition inside or around the open one, the message says so.
 */
function tellMissing(sources: readonly Layer[], mouths: readonly Layer[]): void {
  // At least one list is empty here, so at most one of the two searches runs. If both are empty,
  // neither does, and the last message asks for sound first.
  const inside = sources.length ? mouthInside() : null;
  const around = mouths.length ? outerCompWith(isSource) : undefined;
  if (inside) UI.toast(`Miệng nằm bên trong “${inside.name}”. ${MOVE_HINT}`, "warn");
  else if (around) UI.toast(`Lời nói nằm ở “${around.name}”. ${MOVE_HINT}`, "warn");
  else if (sources.length)
    UI.toast("Chưa có lớp đổi hình (Lớp > Rigging & khẩu hình > Tạo lớp đổi hình...)", "warn");
  else UI.toast("Bố cục chưa có lớp âm thanh / video có tiếng", "warn");
}

export function dialog(preset?: Layer | null): void {
  const { layers } = App.project;
  const sources = eachClipOnce(layers.filter(isSource));
  const mouths = eachClipOnce(layers.filter(canShowMouthShapes));
  if (!sources.length || !mouths.length) {
    tellMissing(sources, mouths);
    return;
  }
  const selected = App.getSelectedLayers();
  // The lists hold one layer per clip, so a selected piece may not be in them itself. `isPiece`
  // leads from it to the listed clip; without a match, the first clip is taken.
  const source = sources.find((clip) => selected.some((layer) => isPiece(layer, clip))) ?? sources[0]!;
  // A usable `preset` wins over the selection.
  const wanted = canShowMouthShapes(preset) ? preset : selected.find(canShowMouthShapes);
  const target = mouths.find((clip) => wanted && isPiece(wanted, clip)) ?? mouths[0]!;
  const choice: Choice = {
    source: source.id,
    target: target.id,
    map: LipSync.guessMap(target),
    sens: DEFAULT_SENSITIVITY,
    minHold: DEFAULT_MIN_HOLD_FRAMES,
    replace: true,
  };
  UI.dialog({
    title: "Tự khớp khẩu hình (lip-sync)",
    width: 480,
    content: formFor(choice, sources, mouths),
    buttons: [
      { label: "Hủy" },
      {
        label: "Phân tích & tạo keyframe",
        primary: true,
        run(close) {
          close();
          // `start` catches its own errors and shows them, so the promise needs no handler here.
          void start(choice);
        },
      },
    ],
  });
}
