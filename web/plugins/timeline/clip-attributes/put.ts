import { App } from "../../../core/app";
import type { PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { type GroupId, type ShapeParts, shapeOf, TRANSFORM } from "./api";
import { exchange, ownerOf, type PasteJob, renamed, renew, transferKeys } from "./job";
import { hasSound, sizeOf } from "./take";

const STYLE = ["shape:fillOpacity", "shape:strokeWidth", "shape:strokeOpacity"];
const TRIM = ["shape:trimStart", "shape:trimEnd", "shape:trimOffset"];
const ROOT_TRANSFORM = ["posX", "posY", "anchorX", "anchorY", "scaleX", "scaleY", "rot", "opacity"].map(
  (field) => `shape:${field}`,
);

function putValue(job: PasteJob, prop: string, values: { cur: PropValue; st: PropValue }): void {
  const keyed = transferKeys(job, prop);
  Anim.setStatic(job.layer, prop, keyed ? values.st : values.cur);
  job.layer.keys[prop] ??= [];
}

function putColor(job: PasteJob): boolean {
  const { layer, clip } = job;
  if (!App.Color?.isVisual(layer)) return false;
  layer.colorOn = clip.colorOn !== false;
  for (const [prop, values] of Object.entries(clip.color)) putValue(job, prop, values);
  return true;
}

/** Sets the fields that are there and removes the others. */
function assign<T extends object>(to: T, fields: Partial<T>): void {
  for (const key of Object.keys(fields) as (keyof T)[]) {
    if (fields[key] === undefined) delete to[key];
    else to[key] = fields[key] as T[keyof T];
  }
}

function putPaths(job: PasteJob, from: ShapeParts, to: ShapeParts): void {
  const group = (id: string) => (id === "root" ? id : renew(job, id, "sg"));
  const paths = exchange(job, "mask:", "sp", to.paths, from.paths);
  const groups = exchange(job, "shape:g:", "sg", to.groups, from.groups ?? []);
  assign(to, {
    paths: paths.map((path) => (path.g ? { ...path, g: group(path.g) } : path)),
    groups: from.groups && groups,
    order: from.order?.map(group),
    rootName: from.rootName,
    rootHidden: from.rootHidden,
    tf: util.clone(from.tf),
  });
  for (const prop of ROOT_TRANSFORM) transferKeys(job, prop);
}

/** The groups of a shape layer that were pasted. */
function putShape(job: PasteJob): GroupId[] {
  const from = job.clip.shape;
  const to = shapeOf(job.layer);
  if (!from || !to) return [];
  const { fill, stroke, trim } = util.clone(from);
  if (job.wants("fillstroke")) {
    Object.assign(to, fill && { fill }, stroke && { stroke });
    for (const prop of STYLE) transferKeys(job, prop);
  }
  if (job.wants("trim")) {
    Object.assign(to, trim && { trim });
    for (const prop of TRIM) transferKeys(job, prop);
  }
  if (job.wants("paths")) putPaths(job, from, to);
  return (["fillstroke", "trim", "paths"] as const).filter(job.wants);
}

/** Pins bend the picture that they were set on: another type or size would tear it. */
function takesPuppet({ layer, clip }: PasteJob): boolean {
  const size = sizeOf(layer);
  if (layer.type !== clip.type || !size || !clip.size) return false;
  return Math.abs(size.w - clip.size.w) <= 1 && Math.abs(size.h - clip.size.h) <= 1;
}

function putPuppet(job: PasteJob): void {
  const { layer, clip } = job;
  const pins = exchange(job, "pin:", "p", layer.puppet?.pins, clip.puppet!.pins);
  layer.puppet = { ...util.clone(clip.puppet!), pins };
  delete (layer.rt as { puppetMesh?: unknown }).puppetMesh;
}

/** Expressions follow what they drive: a property that was not pasted gets none. */
function putExpressions(job: PasteJob, pasted: ReadonlySet<GroupId>): boolean {
  const drives = (prop: string) => {
    const owner = ownerOf(prop);
    if (owner) return job.ids.has(owner);
    if (prop.startsWith("shape:")) return pasted.has("fillstroke") || pasted.has("trim");
    return TRANSFORM.some((id) => id === prop && pasted.has(id));
  };
  const props = Object.keys(job.clip.expr).filter(drives);
  for (const prop of props) {
    job.layer.expr ??= {};
    job.layer.expr[renamed(job, prop)] = util.clone(job.clip.expr[prop]!);
  }
  return props.length > 0;
}

/** Pastes what fits onto one clip: whether anything did, and why it is to be named as skipped. */
export function putAttributes(job: PasteJob): { done: boolean; skipped?: string } {
  const { layer, clip, wants } = job;
  const pasted = new Set<GroupId>();
  let skipped: string | undefined;
  for (const id of [...TRANSFORM, "volume"] as const) {
    if (!wants(id) || (id === "volume" && !hasSound(layer))) continue;
    putValue(job, id, { cur: clip.cur[id]!, st: clip.st[id]! });
    pasted.add(id);
  }
  if (wants("color") && putColor(job)) pasted.add("color");
  if (wants("masks")) {
    layer.masks = exchange(job, "mask:", "mk", layer.masks, clip.masks);
    pasted.add("masks");
  }
  for (const id of putShape(job)) pasted.add(id);
  const shapeOnly = !wants("masks") && !TRANSFORM.some(wants);
  const asksShape = (["fillstroke", "trim", "paths"] as const).some(wants);
  if (asksShape && shapeOnly && !shapeOf(layer)) skipped = layer.name;
  if (wants("puppet")) {
    if (takesPuppet(job)) {
      putPuppet(job);
      pasted.add("puppet");
    } else skipped = `${layer.name} (Puppet không tương thích)`;
  }
  if (wants("expr") && putExpressions(job, pasted)) pasted.add("expr");
  return { done: pasted.size > 0, skipped };
}
