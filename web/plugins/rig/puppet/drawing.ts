import { App } from "../../../core/app";
import type { Layer, LayerSize } from "../../../core/records";
import { drawHooks } from "../../../core/registry";
import { drawMesh, drawsOnCard, Mesh, stillOf } from "../../../engine/mesh";
import { Project } from "../../../model/project/api";
import { Puppet, type PuppetMesh } from "../puppet-api";
import { pictureOf } from "./bending";

type Ctx = CanvasRenderingContext2D;

/** Maximum distance from the centre at which the deformed picture is drawn, as a multiple of its longer side. */
const MAX_REACH = 1.5;
const MAX_SIDE_PX = 4096;

const meshes = new WeakMap<PuppetMesh, Mesh>();

/**
 * Converts the mesh that a layer stores for its pins into a `Mesh`, which can draw the deformed picture. The result
 * is cached.
 */
function meshFor(puppetMesh: PuppetMesh): Mesh {
  let mesh = meshes.get(puppetMesh);
  if (!mesh) {
    const rest = Array.from(
      { length: 2 * puppetMesh.n },
      (_, i) => (i % 2 ? puppetMesh.v : puppetMesh.u)[i >> 1]!,
    );
    mesh = new Mesh(puppetMesh.w, puppetMesh.h, rest, puppetMesh.idx);
    meshes.set(puppetMesh, mesh);
  }
  return mesh;
}

/** Whether the user is painting on the layer. The unfinished stroke isn't in the bitmap yet. */
const isBeingPainted = ({ rt }: Layer) => Boolean(rt.stroke && !rt.stroke.done);

/** Draws the layer if its pins have moved. Otherwise returns false. */
function draw(ctx: Ctx, layer: Layer, t: number, size: LayerSize): boolean {
  const { w, h } = size;
  if (!w || !h) return false;
  // Call `pictureOf` before `computeDeform`. If the picture is a nested composition, its layers are drawn now and may
  // be deformed too. Each call of `computeDeform` overwrites the result of the previous one.
  const picture = pictureOf(layer, t);
  const painted = isBeingPainted(layer);
  const bent = picture ? Puppet.computeDeform(layer, t, painted ? null : picture, size) : null;
  if (!picture || !bent?.mesh) return false;
  if (!bent.mesh.n) return true;
  const reach = MAX_REACH * Math.max(w, h);
  ctx.save();
  ctx.beginPath();
  ctx.rect(-reach, -reach, 2 * reach, 2 * reach);
  ctx.clip();
  const content = {
    width: w,
    height: h,
    longest: MAX_SIDE_PX,
    still: painted ? undefined : stillOf(layer, t),
    draw(pen: Ctx) {
      if (!painted) {
        pen.drawImage(picture, 0, 0, w, h);
        return;
      }
      pen.translate(w / 2, h / 2);
      App.layerType(layer)!.draw!(pen, layer, t, size);
    },
  };
  drawMesh(ctx, meshFor(bent.mesh), bent.out, content, Puppet.useGL);
  ctx.restore();
  return true;
}

drawHooks.add({
  run: draw,
  id: "puppet",
  order: 10,
  needed: ({ puppet }) => Boolean(puppet?.pins.length),
});

App.on("layer:pixels", ({ id }) => {
  for (const layer of Project.allLayers()) {
    if (layer.id === id) Puppet.dropMesh(layer);
  }
});

Puppet.glAvailable = drawsOnCard;
