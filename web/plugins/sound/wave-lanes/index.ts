/*
 * Connects the waveform lanes to the timeline: fills the shared `WaveX` object, registers the kind
 * for ordinary sound clips, and adds a button to the head of a row and a lane to its contents. The
 * open state is stored on the clips as `wavex`, and a row counts as open as soon as one clip that
 * fits a kind has it. A click goes through `toggle`, which changes these flags and schedules the
 * timelines, whose entries ask `rowOpen` for the state. `WaveX` must be filled before the first
 * kind is added to it.
 */
import { App } from "../../../core/app";
import { OrderedList } from "../../../core/ordered";
import { plugins } from "../../../core/registry";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { MediaSound } from "../../../engine/sound/api";
import { canSound, displaySwitches } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { type Row, Tracks } from "../../../model/tracks/api";
import { headCells, rowLanes, scheduleTimelines } from "../../../panels/timeline/api";
import { type WaveKind, WaveX, type WaveXApi } from "../wave-lanes-api";
import { lane, wholeLane } from "./lane";
import { canvasOf } from "./picture";

/**
 * `wavex` tells whether the timeline shows the waveform of a clip. This doesn't change the film, so it can't be undone.
 */
displaySwitches.add("wavex");

/**
 * Returns the current record of a timeline row. Rows of different compositions may have the same id, so the
 * composition is found by the clips in the row.
 */
function currentRow(row: Row): Row {
  // One shared clip id is enough to find the owner. If the lookup gives no row, the row that the
  // button was built with is used.
  const ids = new Set(row.clips.map(({ id }) => id));
  const owner = Project.allComps().find(({ layers }) => layers.some(({ id }) => ids.has(id)));
  return Tracks.rowById(row.id, owner?.layers) ?? row;
}

const OPEN = { text: "▾", title: "Thu sóng âm" };
const CLOSED = { text: "▸", title: "Xổ sóng âm rõ (hàng cao, căn theo thời gian, theo âm lượng)" };

const members: WaveXApi = {
  ROWH: 64,
  kinds: new OrderedList<WaveKind>("Sóng âm"),
  stats: {
    // `Object.assign` copies the reference to `stats`, not its contents, so this getter stays live
    // and gives the current count at each read.
    get decodes() {
      return MediaSound.reads;
    },
    draws: 0,
  },
  peaks: (item) => MediaSound.peaks(item),
  whenPeaks: (item) => MediaSound.whenPeaks(item),
  kindOf: (layer) => WaveX.kinds.sorted().find((kind) => kind.fits(layer))?.id,
  canRow: ({ clips }) => clips.some((clip) => WaveX.kindOf(clip)),
  rowOpen: ({ clips }) => clips.some((clip) => clip.wavex && WaveX.kindOf(clip)),

  toggle(row) {
    // Decided once before the loop, because the loop changes the flags that `rowOpen` reads. If
    // one of three clips is open, the click closes all three.
    const open = !WaveX.rowOpen(row);
    for (const clip of row.clips) {
      const layer = App.findLayer(clip.id) ?? clip;
      if (!WaveX.kindOf(layer)) continue;
      if (open) layer.wavex = true;
      else delete layer.wavex;
    }
    App.markDirty();
    App.emit("wavex:toggled", { row: row.id, open });
    scheduleTimelines();
  },

  canvasOf,
  row: wholeLane,

  button(row) {
    if (!WaveX.canRow(row)) return null;
    const open = WaveX.rowOpen(row);
    const { text, title } = open ? OPEN : CLOSED;
    const look = { class: `tl-ipx tl-wavexb${open ? " on" : ""}`, type: "button", tabindex: -1, title };
    const button = util.h("button", look, text);
    button.addEventListener("click", () => WaveX.toggle(currentRow(row)));
    return button;
  },
};
Object.assign(WaveX, members);

WaveX.kinds.add({
  id: "audio",
  order: 20,
  fits: (layer) => canSound(layer) && Boolean(layer.data.mediaId) && !hostedComp(layer),
  label: () => "Sóng âm",
  media: ({ data }) => Media.get(data.mediaId),
  timeAt: (layer, t) => App.mediaTimeAt(layer, t),
  // A muted clip gets 0, so `drawSound` draws only its faint waveform. Without the volume plugin
  // the factor is 1.
  gainAt: (layer, t) => (layer.muted ? 0 : (App.Volume?.gainOf(layer, t) ?? 1)),
});

/**
 * Has three results: empty for a row without sound, otherwise "true" or "false".
 */
const stateOf = (row: Row) => (WaveX.canRow(row) ? String(WaveX.rowOpen(row)) : "");

headCells.add({
  id: "waveform",
  order: 100,
  shows: ({ row }) => stateOf(row),
  build: ({ row }) => WaveX.button(row),
});
rowLanes.add({
  id: "waveform",
  order: 10,
  lanes: (context) => (WaveX.rowOpen(context.row) ? [lane(context)] : []),
});
plugins.add({
  id: "wave-expand",
  name: "Xổ sóng âm trên timeline — v1.17.17",
  description:
    "Nút ▸ trên hàng âm thanh / video có tiếng / Biên độ / lớp có liên kết biên độ: hàng con cao vẽ sóng âm rõ (đỉnh tính 1 lần), căn theo cắt / dời / chia tách / tốc độ, theo âm lượng; lớp biên độ / liên kết có đường biên độ / giá trị chồng lên.",
});
