import type { Composition, Layer, PropValue } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { Project } from "../../../../model/project/api";
import type { Value } from "../script/things";
import { hashOf, Random } from "./random";

/** A composition as expressions look into it: the top layer first. */
export interface Home {
  comp: Composition;
  layers: readonly Layer[];
}

/** What an expression is evaluated for. */
export interface Place {
  home: Home;
  layer: Layer;
  prop: string;
  /** The time that was asked for. `time` is the one that the script reckons with. */
  t: number;
  time: number;
  /** The keyframed value, and the script's own copy of it. */
  keyed: PropValue;
  value: Value;
  random: Random;
}

const copy = (value: PropValue): PropValue => (Array.isArray(value) ? value.slice() : value);

export function placeOf(layer: Layer, prop: string, t: number, keyed: PropValue): Place {
  const home = { comp: Renderer.curComp(), layers: Renderer.curLayers() };
  const random = new Random(hashOf(`${layer.origin ?? layer.id}|${prop}`), Math.round(t * home.comp.fps));
  return { home, layer, prop, t, time: t, keyed, value: copy(keyed), random };
}

export const rawAt = ({ layer, prop, keyed }: Place, t: number): PropValue =>
  copy(Anim.valueRaw(layer, prop, t) ?? keyed);

/** Layers have their parents, and their expressions their `thisComp`, in their own composition. */
export function inside<T>({ comp, layers }: Home, work: () => T): T {
  if (layers === Renderer.curLayers()) return work();
  return Renderer.within({ cur: Project.getCompData(comp.id) }, work);
}
