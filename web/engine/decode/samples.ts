import { type Box, boxes, child, size64 } from "../mp4/boxes";
import type { TrackSample } from "./api";

type View = DataView<ArrayBuffer>;

/** A day of sound: only a damaged table names more. */
const MAX_SAMPLES = 5_000_000;

/** A table of equal entries behind their number, as far as the box holds them. */
class Table {
  readonly count: number;

  constructor(
    private readonly view: View,
    box: Box,
    private readonly size: number,
    private readonly first = box.body + 8,
  ) {
    const room = Math.max(0, Math.floor((box.end - first) / size));
    this.count = Math.min(view.getUint32(first - 4), room);
  }

  u32(entry: number, field = 0): number {
    return this.view.getUint32(this.first + entry * this.size + field * 4);
  }

  i32(entry: number, field = 0): number {
    return this.u32(entry, field) | 0;
  }

  u64(entry: number): number {
    return size64(this.view, this.first + entry * this.size);
  }
}

/** Runs of samples that share a value, as (number, value); `use` gets each sample's value. */
function eachRun(
  runs: Table,
  samples: number,
  signed: boolean,
  use: (sample: number, value: number) => void,
) {
  let sample = 0;
  for (let i = 0; i < runs.count && sample < samples; i++) {
    const end = Math.min(samples, sample + runs.u32(i));
    const value = signed ? runs.i32(i, 1) : runs.u32(i, 1);
    while (sample < end) use(sample++, value);
  }
}

/** Runs of chunks that hold equally many samples. */
function chunkRuns(stsc: Table, chunks: number): { first: number; end: number; each: number }[] {
  return Array.from({ length: stsc.count }, (_, run) => {
    const next = run + 1 < stsc.count ? stsc.u32(run + 1) - 1 : chunks;
    return { first: Math.max(0, stsc.u32(run) - 1), end: Math.min(next, chunks), each: stsc.u32(run, 1) };
  });
}

/** The samples' sizes and places: they lie back to back in chunks. */
function placeSamples(view: View, stsz: Box, stsc: Table, chunks: Table, wide: boolean): TrackSample[] {
  const same = view.getUint32(stsz.body + 4);
  const sizes = new Table(view, stsz, 4, stsz.body + 12);
  const runs = chunkRuns(stsc, chunks.count);
  const room = runs.reduce((sum, { first, end, each }) => sum + Math.max(0, end - first) * each, 0);
  const total = Math.min(same ? view.getUint32(stsz.body + 8) : sizes.count, room);
  const samples: TrackSample[] = [];
  if (total > MAX_SAMPLES) return samples;
  for (const { first, end, each } of runs) {
    for (let chunk = first; chunk < end; chunk++) {
      let off = wide ? chunks.u64(chunk) : chunks.u32(chunk);
      for (let i = 0; i < each && samples.length < total; i++) {
        const size = same || sizes.u32(samples.length);
        samples.push({ off, size, key: true, dts: 0, dur: 0, cts: 0, pts: 0, us: 1 });
        off += size;
      }
    }
  }
  return samples;
}

function readTimes(samples: TrackSample[], stts: Table, ctts: Table | null, signed: boolean): void {
  let time = 0;
  let timed = 0;
  eachRun(stts, samples.length, false, (i, dur) => {
    samples[i].dts = time;
    samples[i].dur = dur;
    time += dur;
    timed = i + 1;
  });
  for (const sample of samples.slice(timed)) sample.dts = time;
  for (const sample of samples) sample.cts = sample.dts;
  if (ctts) eachRun(ctts, samples.length, signed, (i, offset) => void (samples[i].cts += offset));
}

/** All samples of a track in decoding order, still without their times in the file; null without its tables. */
export function readSamples(view: View, stbl: Box): TrackSample[] | null {
  const found = new Map(boxes(view, stbl.body, stbl.end).map((box) => [box.type, box]));
  const [stts, stsc, stsz] = ["stts", "stsc", "stsz"].map((type) => found.get(type));
  const chunks = found.get("stco") ?? found.get("co64");
  if (!stts || !stsc || !stsz || !chunks) return null;
  const wide = chunks.type === "co64";
  const offsets = new Table(view, chunks, wide ? 8 : 4);
  const samples = placeSamples(view, stsz, new Table(view, stsc, 12), offsets, wide);

  const ctts = found.get("ctts");
  const signed = ctts !== undefined && view.getUint8(ctts.body) === 1;
  readTimes(samples, new Table(view, stts, 8), ctts ? new Table(view, ctts, 8) : null, signed);

  const stss = found.get("stss");
  if (!stss) return samples;
  const keys = new Table(view, stss, 4);
  for (const sample of samples) sample.key = false;
  for (let i = 0; i < keys.count; i++) {
    const sample = samples[keys.u32(i) - 1];
    if (sample) sample.key = true;
  }
  return samples;
}

export interface EditShift {
  /** Where presentation begins, in units of the track. */
  from: number;
  /** Seconds that pass in the file before. */
  delay: number;
}

/** What the track's edit list does to its times: only its beginning matters here. */
export function readEdits(view: View, trak: Box, movieScale: number): EditShift {
  const elst = child(view, trak, "edts", "elst");
  const shift: EditShift = { from: 0, delay: 0 };
  if (!elst) return shift;
  const wide = view.getUint8(elst.body) === 1;
  const edits = new Table(view, elst, wide ? 20 : 12);
  for (let i = 0; i < edits.count; i++) {
    const high = wide ? edits.i32(i, 2) : 0;
    const low = wide ? edits.u32(i, 3) : edits.i32(i, 1);
    const from = high * 2 ** 32 + low;
    if (from !== -1) return { ...shift, from };
    shift.delay += (wide ? edits.u64(i) : edits.u32(i)) / movieScale;
  }
  return shift;
}

/** Gives the samples their times in the file. */
export function setTimes(samples: TrackSample[], timescale: number, { from, delay }: EditShift): void {
  for (const sample of samples) {
    sample.pts = Math.round(((sample.cts - from) / timescale + delay) * 1e6);
    sample.us = Math.max(1, Math.round((sample.dur / timescale) * 1e6));
  }
}
