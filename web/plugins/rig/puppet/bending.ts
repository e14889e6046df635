import { App } from "../../../core/app";
import type { Pair } from "../../../core/geometry";
import type { Layer, LayerRuntime, LayerSize } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { isFilm } from "../../../model/layer";
import { hostedComp } from "../../../model/project/nesting";
import type { Output, Pins, Points, PuppetApi, PuppetMesh } from "../puppet-api";
import { Puppet, type PuppetData } from "../puppet-api";
import { deform, skin, skinHard } from "./kernel/deform";
import { buildMesh, type Opaque, restingPoint } from "./kernel/mesh";
import { originalPlace, type Rule } from "./kernel/rest";
import { DEFAULTS, fillPins, JOINT_SOFTNESS, MAX_PINS } from "./pins";

/**
 * Distance outside a triangle of the mesh at which a point still counts as inside, relative to the triangle's size.
 */
const MAX_MISS = 0.05;
const MIN_ALPHA = 8;

interface CachedMesh {
  key: string;
  /**
   * Identifies the picture for which the mesh was built. Null if the mesh doesn't depend on the picture. Don't keep the
   * bitmap of a drawing here: it would stay in memory even while the drawing isn't shown.
   */
  version: object | null;
  mesh: PuppetMesh;
}

const meshes = new WeakMap<LayerRuntime, CachedMesh>();
/**
 * Cached meshes that also cover the transparent parts of the pictures. The ones in `meshes` cover only the visible
 * parts.
 */
const wholeMeshes = new WeakMap<LayerRuntime, CachedMesh>();
const pinsForMesh: Pins = new Float64Array(4 * MAX_PINS);
const pinsForPoints: Pins = new Float64Array(4 * MAX_PINS);
let deformedVertices = new Float32Array(0);

/**
 * Whether the layer's picture changes from frame to frame, as in a video. To deform such a picture, the program uses
 * a mesh that covers all of it. For still pictures, the mesh covers only the visible part.
 */
export const hasChangingPicture = (layer: Layer) => isFilm(layer) || hostedComp(layer) !== null;

export const pictureOf = (layer: Layer, t: number): CanvasImageSource | null =>
  Puppet.supported(layer) ? (App.layerType(layer)?.picture?.(layer, t) ?? null) : null;

function opacityOf(picture: CanvasImageSource, w: number, h: number): Opaque {
  return Renderer.borrowing(() => {
    const ctx = Renderer.canvas(Math.ceil(w), Math.ceil(h), { read: true });
    ctx.drawImage(picture, 0, 0, w, h);
    const { data, width } = ctx.getImageData(0, 0, Math.ceil(w), Math.ceil(h));
    return (x, y) => data[4 * (y * width + x) + 3]! > MIN_ALPHA;
  });
}

/** Returns the cached mesh. It is rebuilt if its settings, its size or the picture has changed. */
function keptMesh(
  cache: WeakMap<LayerRuntime, CachedMesh>,
  layer: Layer,
  { w, h }: LayerSize,
  picture: CanvasImageSource | null,
): PuppetMesh {
  const { density = DEFAULTS.density, expand = DEFAULTS.expand, frame } = Puppet.ensure(layer);
  const key = [density, expand, w, h, ...Object.values(frame ?? {})].join("|");
  const cached = cache.get(layer.rt);
  const version = picture && (App.layerType(layer)?.pictureVersion?.(layer) ?? picture);
  if (cached?.key === key && cached.version === version) return cached.mesh;
  const mesh = buildMesh(w, h, { density, expand }, picture && opacityOf(picture, w, h), frame);
  cache.set(layer.rt, { key, version, mesh });
  return mesh;
}

export const getMesh = (layer: Layer, picture: CanvasImageSource, size: LayerSize): PuppetMesh =>
  keptMesh(meshes, layer, size, hasChangingPicture(layer) ? null : picture);

function byRule(data: PuppetData, points: Points, from: Pins, pinCount: number, into: Output): Output {
  if (data.hardJoint && pinCount > 1) return skinHard(points, from, pinCount, Puppet.hardZone(data), into);
  if (Puppet.hasJoint(data))
    return skin(points, from, pinCount, Number(data.jointSoft ?? JOINT_SOFTNESS), into);
  return deform(points, from, pinCount, util.clamp(Number(data.stiffness) || 2, 0.5, 4), into);
}

/**
 * Returns the point of the original picture that the deformed mesh shows at a position. Returns undefined if the
 * position lies outside the mesh, and null if the picture isn't deformed.
 */
function placeOnMesh(layer: Layer, t: number, [x, y]: Pair): Pair | null | undefined {
  const size = layer.puppet?.pins.length ? Renderer.layerSize(layer, t) : null;
  const picture = size?.w && size.h ? pictureOf(layer, t) : null;
  if (!picture) return null;
  // First, use the mesh that covers only the visible part of the picture. If the point lies outside this mesh, use
  // the mesh that covers the whole picture.
  for (const source of [picture, null]) {
    const bent = Puppet.computeDeform(layer, t, source, size!);
    if (!bent?.mesh) return null;
    const found = restingPoint(bent.mesh, bent.out, x, y);
    if (found && found.miss < MAX_MISS) return [found.x, found.y];
  }
  return undefined;
}

/**
 * Returns the point of the original picture that the pins have moved to `place`. The calculation uses the formula by
 * which pins move any point (`Rule`), not the mesh. So the result is exact, and `place` may lie outside the mesh.
 * `start` is a point near the result, if one is known.
 */
function placeByRule(layer: Layer, t: number, place: Pair, start?: Pair): Pair {
  const data = layer.puppet!;
  const { pinCount } = fillPins(layer, data, t, pinsForPoints);
  const rule: Rule = (points, pins, into) => byRule(data, points, pins, pinCount, into);
  return originalPlace(rule, pinsForPoints, place, start);
}

/** Writes the layer's pins into `pinsForPoints`. Returns their number, or 0 if they don't deform the layer. */
function deformingPins(layer: Layer, t: number): number {
  const data = layer.puppet;
  if (!data?.pins.length || !Puppet.supported(layer)) return 0;
  const { pinCount, moved } = fillPins(layer, data, t, pinsForPoints);
  return moved ? pinCount : 0;
}

export const bending = {
  skin,
  skinHard,

  dropMesh: (layer) => void meshes.delete(layer.rt),

  computeDeform(layer, t, picture, size) {
    const data = layer.puppet;
    if (!data?.pins.length) return null;
    const { pinCount, moved } = fillPins(layer, data, t, pinsForMesh);
    if (!moved) return { mesh: null };
    const mesh = picture ? getMesh(layer, picture, size) : keptMesh(wholeMeshes, layer, size, null);
    if (deformedVertices.length < 2 * mesh.n) deformedVertices = new Float32Array(2 * mesh.n);
    byRule(data, mesh, pinsForMesh, pinCount, deformedVertices);
    return { mesh, out: deformedVertices };
  },

  toRest(layer, t, lx, ly) {
    const found = placeOnMesh(layer, t, [lx, ly]);
    if (found === null) return null;
    const [x, y] = found ?? placeByRule(layer, t, [lx, ly]);
    return { x, y };
  },

  isDeformed: (layer, t) => deformingPins(layer, t) > 0,

  fromRest(layer, t, points) {
    const pinCount = deformingPins(layer, t);
    if (!pinCount) return false;
    const [rx, ry] = [points.filter((_, i) => i % 2 === 0), points.filter((_, i) => i % 2)];
    byRule(layer.puppet!, { n: rx.length, rx, ry }, pinsForPoints, pinCount, points);
    return true;
  },

  restFor(layer, t, qx, qy) {
    if (!layer.puppet?.pins.length) return [qx, qy];
    return placeByRule(layer, t, [qx, qy], placeOnMesh(layer, t, [qx, qy]) ?? undefined);
  },

  warm(layer, t) {
    if (!layer.rt || !layer.puppet) return false;
    const size = App.layerType(layer)?.getSize?.(layer, t);
    const picture = pictureOf(layer, t);
    if (!picture || !size?.w || !size.h) return false;
    getMesh(layer, picture, size);
    return true;
  },
} satisfies Partial<PuppetApi>;
