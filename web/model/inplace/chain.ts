import { App } from "../../core/app";
import { invMat, mulMat, pointAt } from "../../core/geometry";
import type { CompData, Layer, Matrix } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "../project/api";
import { hostedComp } from "../project/nesting";
import { timeAround, timeInside } from "../project/within";
import { Inplace, type InplaceApi, type InplaceLink, type InplaceMatrix } from "./api";

const EPS = 1e-6;

/** Increases with every change of the document or the time, so that an outdated cached transform is detected. */
let changes = 0;
let cachedMatrix: InplaceMatrix | null = null;

/** Returns the layers that lead to a nested composition, the outermost first. */
export const layersOf = (links: readonly InplaceLink[]): Layer[] => links.map(({ layer }) => layer);

/** Returns the transform from the composition that the layer shows to the composition that contains the layer. */
function toOuterComp({ layer, compId }: InplaceLink, t: number): Matrix {
  const outerData = Project.getCompData(compId) as CompData;
  const { width, height } = (Project.getCompData(hostedComp(layer)) as CompData).comp;
  const cur = compId === App.project.openId ? null : outerData;
  const world = App.Renderer.within({ cur }, () => App.Renderer.worldMatrix(layer, t));
  return mulMat(world, [1, 0, 0, 1, -width / 2, -height / 2]);
}

/**
 * Part of `Inplace` that converts positions and times between a nested composition, which the user is editing, and
 * the outer one, which the viewer shows. `chain` contains the ids of the layers in which the composition is nested,
 * the outermost first.
 */
export const chains = {
  resolve(hostId, chain) {
    if (!chain?.length) return null;
    const links: InplaceLink[] = [];
    const visited = new Set([hostId]);
    let compId = hostId;
    for (const id of chain) {
      const layer = Project.getCompData(compId)?.layers.find((one) => one.id === id);
      const next = layer && hostedComp(layer);
      if (!next || visited.has(next) || !Project.getCompData(next)) return null;
      links.push({ layer, compId });
      visited.add(next);
      compId = next;
    }
    return { links, childId: compId };
  },

  offOf: (links) => links.reduce((sum, { layer }) => sum + layer.start - (layer.srcOffset || 0), 0),

  off() {
    const { st } = Inplace;
    const chain = st && Inplace.resolve(st.hostId, st.chain);
    return chain ? Inplace.offOf(chain.links) : 0;
  },

  hostTime(requested) {
    const { st } = Inplace;
    const t = requested ?? App.state.time;
    const chain = st && Inplace.resolve(st.hostId, st.chain);
    if (!chain) return t;
    const outerTime = timeAround(layersOf(chain.links), t, Inplace.dispComp().fps);
    const { start } = chain.links[0]!.layer;
    // The outer clip may begin in the middle of a frame of the nested composition. This frame is only visible from
    // the clip's start on, so return the clip's start.
    const isCut = outerTime < start && outerTime + util.timeOfFrame(1) > start + EPS;
    return requested === undefined && isCut ? start : outerTime;
  },

  matrix() {
    const { st } = Inplace;
    if (!st) return null;
    const key = `${changes}|${App.state.time}|${st.hostId}|${st.chain}`;
    if (cachedMatrix?.key === key) return cachedMatrix;
    const chain = Inplace.resolve(st.hostId, st.chain);
    if (!chain) return null;
    let t = Inplace.hostTime();
    let m: Matrix = [1, 0, 0, 1, 0, 0];
    for (const link of chain.links) {
      m = mulMat(m, toOuterComp(link, t));
      t = timeInside([link.layer], t);
    }
    cachedMatrix = { key, m, inv: invMat(m) };
    return cachedMatrix;
  },

  toHost(x, y) {
    const transform = Inplace.matrix();
    return transform ? pointAt(transform.m, x, y) : { x, y };
  },

  toChild(x, y) {
    const transform = Inplace.matrix();
    return transform ? pointAt(transform.inv, x, y) : { x, y };
  },

  bump() {
    changes++;
    cachedMatrix = null;
  },
} satisfies Partial<InplaceApi>;
