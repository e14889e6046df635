import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { type AttributePaste, attributes, type RecordWithId } from "../../../model/attributes";

/** The data that the user can copy from one shape layer to another. */
interface ShapeParts {
  /** The paths of the shape layer. `g` is the id of the group to which a path belongs. */
  paths: (RecordWithId & { g?: string })[];
  fill?: object;
  stroke?: object;
  trim?: object;
  groups?: RecordWithId[];
  order?: string[];
  rootName?: string;
  rootHidden?: boolean;
  tf?: object;
}

declare module "../../../model/attributes" {
  interface AttributeClip {
    shape?: Partial<ShapeParts>;
  }
}

const TRANSFORM = ["posX", "posY", "anchorX", "anchorY", "scaleX", "scaleY", "rot", "opacity"];
const OTHER_ATTRIBUTES = ["masks", "pos", "scale", "rotation", "opacity", "anchor"];

const shapeOf = (layer: Layer) =>
  layer.type === "shape" ? (layer.data as unknown as ShapeParts | undefined) : undefined;

/** Copies `fields` to the object `to`. Fields that are undefined are deleted from `to`. */
function assign<T extends object>(to: T, fields: Partial<T>): void {
  for (const key of Object.keys(fields) as (keyof T)[]) {
    if (fields[key] === undefined) delete to[key];
    else to[key] = fields[key] as T[keyof T];
  }
}

function putPaths(job: AttributePaste, to: ShapeParts, from: Partial<ShapeParts>): void {
  const group = (id: string) => (id === "root" ? id : job.renew(id, "sg"));
  const paths = job.exchange("mask:", "sp", to.paths, from.paths ?? []);
  const groups = job.exchange("shape:g:", "sg", to.groups, from.groups ?? []);
  assign(to, {
    paths: paths.map((path) => (path.g ? { ...path, g: group(path.g) } : path)),
    groups: from.groups && groups,
    order: from.order?.map(group),
    rootName: from.rootName,
    rootHidden: from.rootHidden,
    tf: util.clone(from.tf),
  });
}

type Put = (job: AttributePaste, to: ShapeParts, from: Partial<ShapeParts>) => void;

interface ShapeGroupDef {
  id: string;
  label: string;
  order: number;
  fields: readonly (keyof ShapeParts)[];
  /** Names of animated properties, such as "fillOpacity", whose keyframes are copied too. */
  props: readonly string[];
  /** Writes the copied data to another shape layer. */
  put: Put;
}

function add({ id, label, order, fields, props, put }: ShapeGroupDef): void {
  attributes.add({
    id,
    label,
    order,
    take(layer) {
      const shape = shapeOf(layer);
      const hasData = id === "paths" ? shape?.paths?.length : fields.some((field) => shape?.[field]);
      if (!shape || !hasData) return undefined;
      return { shape: Object.fromEntries(fields.map((field) => [field, shape[field]])) };
    },
    put(job) {
      const to = shapeOf(job.layer);
      // `to` is undefined if the user pastes onto a layer that isn't a shape layer. If only attributes of shapes are
      // pasted, the layer gets nothing. Return its name then, so that a message tells the user which layers were
      // skipped.
      if (!to) return !OTHER_ATTRIBUTES.some(job.wants) && job.layer.name;
      put(job, to, job.clip.shape ?? {});
      for (const prop of props) job.transferKeys(`shape:${prop}`);
      return true;
    },
    drives: (prop) => id !== "paths" && prop.startsWith("shape:"),
  });
}

add({
  id: "fillstroke",
  label: "Fill / Stroke (lớp hình)",
  order: 60,
  fields: ["fill", "stroke"],
  props: ["fillOpacity", "strokeWidth", "strokeOpacity"],
  put: (_, to, { fill, stroke }) =>
    Object.assign(to, util.clone({ ...(fill && { fill }), ...(stroke && { stroke }) })),
});
add({
  id: "trim",
  label: "Trim Paths (lớp hình)",
  order: 70,
  fields: ["trim"],
  props: ["trimStart", "trimEnd", "trimOffset"],
  put: (_, to, { trim }) => Object.assign(to, util.clone({ trim })),
});
add({
  id: "paths",
  label: "Đường dẫn hình (lớp hình)",
  order: 80,
  fields: ["paths", "groups", "order", "rootName", "rootHidden", "tf"],
  props: TRANSFORM,
  put: putPaths,
});
