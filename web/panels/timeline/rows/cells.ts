import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Engine } from "../../../engine/playback/api";
import { Tracks } from "../../../model/tracks/api";
import { iconEl } from "../../../ui/icons";
import { headCells, type RowView } from "../api";

const { h } = util;

type Field = "visible" | "muted" | "locked" | "shy";

/**
 * Returns the clips that a switch in the row's header changes. If a clip of the row is selected, these are the clips
 * of all selected rows.
 */
function affectedClips(rowId: string): Layer[] {
  const own = Tracks.clipsOf(rowId);
  const { selection } = App.state;
  if (!own.some((clip) => selection.includes(clip.id))) return own;
  const rows = new Set([rowId, ...App.getSelectedLayers().map((layer) => layer.row)]);
  return App.project.layers.filter((layer) => rows.has(layer.row));
}

/**
 * Toggles a switch, such as "muted", for all affected clips. The switch is turned off if it is on everywhere,
 * otherwise on. Visibility is turned off if at least one clip is visible.
 */
function toggleField(rowId: string, field: Field, label: string): void {
  App.edit(label, () => {
    const clips = affectedClips(rowId);
    const next =
      field === "visible" ? !clips.some((clip) => clip.visible) : !clips.every((clip) => clip[field]);
    for (const clip of clips) clip[field] = next;
  });
  Engine.syncMedia(Engine.playing);
}

/** Creates a small button for a row header. */
function headButton(icon: string, title: string, className: string, run: () => void): HTMLElement {
  const button = h("button", { class: `tl-ib ${className}`.trim(), type: "button", tabindex: -1, title });
  button.append(iconEl(icon, 13));
  button.addEventListener("click", run);
  return button;
}

interface Switch {
  id: string;
  order: number;
  field: Field;
  label: string;
  title: string;
  /**
   * Returns the icon and CSS class of the switch. `all` tells whether `field` (for example `visible`) is true for
   * every clip of the row, `any` whether it is true for at least one.
   */
  look(all: boolean, any: boolean): { icon: string; cls: string };
  /** Whether to show an empty space instead of the switch, because the switch has no use for this row. */
  idle?(view: RowView): boolean;
}

const hasSound = ({ row }: RowView) => row.clips.some((clip) => App.layerType(clip)?.hasAudio);

const SWITCHES: Switch[] = [
  {
    id: "eye",
    order: 20,
    field: "visible",
    label: "Ẩn/hiện hàng",
    title: "Ẩn/hiện CẢ HÀNG (từng clip: chuột phải > Hàng / lớp > Ẩn / hiện clip)",
    look: (_, any) => (any ? { icon: "eye", cls: "on" } : { icon: "eyeoff", cls: "" }),
  },
  {
    id: "speaker",
    order: 30,
    field: "muted",
    label: "Tắt tiếng hàng",
    title: "Bật/tắt tiếng cả hàng",
    look: (all) => (all ? { icon: "speakeroff", cls: "" } : { icon: "speaker", cls: "on" }),
    idle: (view) => !hasSound(view),
  },
  {
    id: "lock",
    order: 40,
    field: "locked",
    label: "Khóa hàng",
    title: "Khóa/mở khóa cả hàng",
    look: (all) => (all ? { icon: "lock", cls: "locked on" } : { icon: "unlock", cls: "dim" }),
  },
  {
    id: "shy",
    order: 50,
    field: "shy",
    label: "Shy hàng",
    title: 'Shy: đánh dấu hàng để giấu khỏi danh sách khi bật "Giấu lớp" (vẫn hiển thị trong video)',
    look: (all) => ({ icon: "shy", cls: all ? "shyon on" : "dim" }),
  },
];

for (const { id, order, field, label, title, look, idle } of SWITCHES) {
  const lookOf = ({ row }: RowView) =>
    look(
      row.clips.every((clip) => clip[field]),
      row.clips.some((clip) => clip[field]),
    );
  headCells.add({
    id,
    order,
    shows: (view) => (idle?.(view) ? "" : lookOf(view).cls + lookOf(view).icon),
    build(view) {
      if (idle?.(view)) return h("span", { class: "tl-ib ph" });
      const { icon, cls } = lookOf(view);
      return headButton(icon, title, cls, () => toggleField(view.row.id, field, label));
    },
  });
}

headCells.add({
  id: "twirl",
  order: 10,
  shows: ({ clip }) => String(clip.expanded),
  build: (view) =>
    headButton("chevron", "Mở/đóng keyframe", `twirl ${view.clip.expanded ? "on" : ""}`, () => {
      const clip = App.getLayer(view.clip.id) ?? view.clip;
      clip.expanded = !clip.expanded;
      clip.rt.show = clip.rt.reveal = null;
      view.tl.api.schedule();
    }),
});

headCells.add({
  id: "swatch",
  order: 60,
  shows: ({ clip }) => Tracks.clipColor(clip) + clip.labelColor,
  build(view) {
    const { clip, tl } = view;
    const swatch = h("button", {
      class: clip.labelColor ? "tl-swatch custom" : "tl-swatch",
      type: "button",
      tabindex: -1,
      title: "Màu nhãn của clip đang chọn (nhấp để mở bảng màu)",
      style: { background: Tracks.clipColor(clip) },
    });
    swatch.addEventListener("click", () => {
      const { left, bottom } = swatch.getBoundingClientRect();
      tl.api.openPalette([view.clip.id], left, bottom + 2, view.row.id);
    });
    return swatch;
  },
});

headCells.add({
  id: "chip",
  order: 70,
  shows: ({ row }) => row.clips[0]!.type,
  build({ row }) {
    const type = App.layerType(row.clips[0]!);
    return h(
      "span",
      { class: "tl-chip", style: { "--c": type?.color ?? "#888" } },
      iconEl(type?.icon || "layers", 11),
    );
  },
});

headCells.add({
  id: "number",
  order: 80,
  shows: ({ row }) => String(row.index),
  build: ({ row }) => h("span", { class: "tl-num" }, row.index + 1),
});

headCells.add({
  id: "name",
  order: 110,
  shows: ({ row, clip }) => `${clip.matte?.src ? "m" : ""}:${Tracks.rowName(row)}`,
  build: ({ row, clip }) =>
    h(
      "span",
      {
        class: clip.matte?.src ? "tl-name matted" : "tl-name",
        title: "Nhấp đúp (hoặc Enter) để đổi tên • hàng 1 clip: đổi tên clip; hàng nhiều clip: đổi tên hàng",
      },
      Tracks.rowName(row),
    ),
});
