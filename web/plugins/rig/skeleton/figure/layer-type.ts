import { App } from "../../../../core/app";
import type { Layer, LayerSize } from "../../../../core/records";
import { layerTypes } from "../../../../core/registry";
import { type Joints, Skeleton, type SkeletonData, type ViewId } from "../../skeleton-api";
import { drawSkeleton } from "../guide/draw";
import { isSkel } from "./find";
import { dataOf } from "./joints";
import { tables } from "./tables";

/**
 * Height of a new skeleton as a fraction of the composition's height. `PRESET_HEIGHT` is the height of the preset
 * skeleton in its own units.
 */
const HEIGHT_SHARE = 0.62;
const PRESET_HEIGHT = 650;
const PADDING = 30;

const viewOf = (wanted: unknown): ViewId => tables.VIEWS.find(({ id }) => id === wanted)?.id ?? "front";

function dataFor(height: number, view: unknown): SkeletonData {
  const k = Number(((height * HEIGHT_SHARE) / PRESET_HEIGHT).toFixed(3));
  return { view: viewOf(view), far: "R", k, jv: {}, rot: {}, hideFar: false, lockFar: false };
}

const isWhole = (joints: Partial<Joints> | undefined): joints is Joints =>
  Object.keys(tables.PRESETS.front).every((name) => {
    const place = joints?.[name];
    return Array.isArray(place) && place.length === 2 && place.every(Number.isFinite);
  });

/**
 * Repairs the data of a skeleton from a damaged file: its size (`k`), the joint positions of a skeleton that the user
 * has drawn (`cj`), and the joint positions that the user has edited in each view (`jv`).
 *
 * If a joint is missing, all positions of this view are deleted. The preset positions are then used instead.
 */
function repairData(data: Partial<SkeletonData>): void {
  data.view = viewOf(data.view);
  if (!Number.isFinite(data.k)) delete data.k;
  if (data.cj && !isWhole(data.cj)) delete data.cj;
  data.jv = Object.fromEntries(Object.entries(data.jv ?? {}).filter(([, joints]) => isWhole(joints)));
}

function sizeOf(skeleton: Layer): LayerSize {
  const joints = Skeleton.joints(skeleton);
  const names = new Set(Skeleton.onBones(skeleton).flatMap(({ root, tip }) => [root, tip]));
  const places = [...names].map((name) => joints[name]!);
  if (!places.length) return { w: 100, h: 100 };
  const pad = PADDING * (dataOf(skeleton).k ?? 1);
  const [xs, ys] = [places.map(([x]) => x), places.map(([, y]) => y)];
  const [left, right] = [Math.min(...xs), Math.max(...xs)];
  const [top, bottom] = [Math.min(...ys), Math.max(...ys)];
  return {
    w: right - left + 2 * pad,
    h: bottom - top + 2 * pad,
    cx: (left + right) / 2,
    cy: (top + bottom) / 2,
  };
}

App.registerIcon(
  "skel",
  '<circle cx="12" cy="4.8" r="2.3"/><path d="M12 7.100v7.400M5.500 10.200L12 8.800l6.500 1.400M8 21l4-6.500 4 6.500"/>',
);

/** The skeleton layer draws nothing. Its bones are only a guide in the viewer and never part of the picture. */
layerTypes.add({
  id: "skeleton",
  label: "Bộ xương ảo",
  icon: "skel",
  color: "#e0a030",
  defaultDuration: 10,
  originAtCenter: false,
  paints: "nothing",
  followsDuration: true,

  create(layer, { view }) {
    const { width, height, duration } = App.project.comp;
    const others = App.project.layers.filter((one) => isSkel(one) && one !== layer).length;
    layer.name = others ? `Bộ xương ${others + 1}` : "Bộ xương";
    Object.assign(layer.data, dataFor(height, view));
    layer.pos = [width / 2, height * 0.5 + height * HEIGHT_SHARE * 0.05];
    layer.start = 0;
    layer.dur = duration;
  },

  init: (skeleton) => repairData(dataOf(skeleton)),
  getSize: sizeOf,
  hit: () => false,
  drawGuide: drawSkeleton,
});
