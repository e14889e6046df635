/*
 * Records painted strokes in `layer.rt.strokeLog` and keeps that log in step with undo. When an
 * edit ends, the paint hook appends the stroke or empties the log, and chains the reverse change
 * to the edit's history step. When the pixels move within their bitmap, the frame follower moves
 * the recorded points along. These changes go through `StrokeLog.set`, which stores a new array,
 * so an array obtained earlier from `list` keeps its content.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { frameFollowers, type PaintEdit, type PaintedStroke, paintHooks } from "../../../layers/drawing/api";
import { History, type HistoryEntry } from "../../../model/history/api";
import { StrokeLog, type StrokeLogApi, type StrokeRecord } from "../stroke-log-api";

/**
 * Part of each record's id, so that two strokes logged within the same millisecond still get
 * different ids.
 */
let loggedStrokes = 0;

const roundToTenth = (v: number) => Math.round(v * 10) / 10;
const brushStrokes = (layer: Layer | null | undefined) => StrokeLog.list(layer).filter(({ e }) => !e);

/**
 * `p` holds x and y in turn, so `_pts` halves its length: [10, 20, 12, 21] is two points.
 */
const members: StrokeLogApi = {
  MAX: 60_000,

  list: (layer) => layer?.rt?.strokeLog ?? [],
  has: (layer) => brushStrokes(layer).some(({ p }) => p.length > 1),
  count: (layer) => brushStrokes(layer).length,
  _pts: (layer) => StrokeLog.list(layer).reduce((sum, { p }) => sum + p.length / 2, 0),

  set(layer, records) {
    layer.rt.strokeLog = records && [...records];
    layer.rt.strokeVer = (layer.rt.strokeVer ?? 0) + 1;
    App.emit("strokelog:changed", { id: layer.id });
  },

  _remove(layerId, recordId) {
    const layer = App.findLayer(layerId);
    const log = layer?.rt.strokeLog;
    if (log)
      StrokeLog.set(
        layer,
        log.filter(({ id }) => id !== recordId),
      );
  },

  // A record whose id is already in the log is not inserted twice, and a layer that no longer
  // exists is ignored.
  _insert(layerId, record, index) {
    const layer = App.findLayer(layerId);
    if (!layer || StrokeLog.list(layer).some(({ id }) => id === record.id)) return;
    StrokeLog.set(layer, StrokeLog.list(layer).toSpliced(index, 0, record));
  },
};
Object.assign(StrokeLog, members);

function recordOf(
  { points, erase, color, sizePx, opacity }: PaintedStroke,
  { shift }: PaintEdit,
): StrokeRecord {
  // The shift is subtracted: with a shift of x = -100, a point at 12.34 is logged as 112.3.
  const { x, y } = shift ?? { x: 0, y: 0 };
  // Opacity comes in percent and is kept between 0.05 and 1: 50 becomes 0.5, 2 becomes 0.05. A
  // size of 0 is logged as 4.
  return {
    id: `s${Date.now().toString(36)}${++loggedStrokes}`,
    e: erase ? 1 : 0,
    c: color || "#000000",
    w: roundToTenth(sizePx || 4),
    a: Math.round(util.clamp(opacity / 100, 0.05, 1) * 100) / 100,
    p: points.flatMap((point) => [roundToTenth(point.x - x), roundToTenth(point.y - y)]),
  };
}

/** Adds a stroke to the layer's stroke log, as part of the stroke's undo step. */
function log(edit: PaintEdit, stroke: PaintedStroke, step: HistoryEntry): void {
  const { layer } = edit;
  const { id, rt } = layer;
  if (!stroke.points.length) return;
  // A stroke that brings the log to exactly `MAX` points still fits. One that goes beyond it is
  // dropped whole and sets the flag, after which even shorter strokes are refused until `clear`
  // resets it.
  if (rt.strokeTrunc || StrokeLog._pts(layer) + stroke.points.length > StrokeLog.MAX) {
    rt.strokeTrunc = true;
    return;
  }
  // Taken before the insertion, so that redo puts the record back at the same place.
  const index = StrokeLog.list(layer).length;
  const record = recordOf(stroke, edit);
  StrokeLog._insert(id, record, index);
  History.chain(step, {
    undo: () => StrokeLog._remove(id, record.id),
    redo: () => StrokeLog._insert(id, record, index),
  });
}

function clear({ layer }: PaintEdit, step: HistoryEntry): void {
  const before = StrokeLog.list(layer);
  // Looks the layer up by id at every call, because undo and redo run later, when the layer may be
  // gone.
  const replaceLog = (records: readonly StrokeRecord[]) => {
    const found = App.findLayer(layer.id);
    if (found) StrokeLog.set(found, records);
  };
  layer.rt.strokeTrunc = false;
  replaceLog([]);
  History.chain(step, { undo: () => replaceLog(before), redo: () => replaceLog([]) });
}

paintHooks.add({
  id: "stroke-log",
  order: 50,
  end(edit, step) {
    if (edit.clear) clear(edit, step);
    else if (edit.stroke) log(edit, edit.stroke, step);
  },
});

frameFollowers.add({
  id: "stroke-log",
  order: 70,
  move(layer, { pixels: { x, y } }) {
    const { strokeLog } = layer.rt;
    if (!strokeLog || !(x || y)) return;
    // Even indexes are x, odd ones y: [10, 20] moved by x = 5 and y = -3 becomes [15, 17].
    const moved = ({ p, ...record }: StrokeRecord) => ({
      ...record,
      p: p.map((v, i) => roundToTenth(v + (i % 2 ? y : x))),
    });
    StrokeLog.set(layer, strokeLog.map(moved));
  },
});
