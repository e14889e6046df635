import { App } from "../../../../core/app";
import type { Composition, Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Project } from "../../../../model/project/api";
import { timeAround } from "../../../../model/project/within";
import type { MotionDef, MotionOptions, MotionResult } from "../../motions-api";
import { type CharHandle, type CharPart, CharRig } from "../../rig-api";
import { type Course, courseOf } from "./course";
import { ARM_GESTURE, MOTIONS } from "./presets";
import { showsSide, sides, skeletonOf } from "./sides";
import { isTrack, MotionWriter, type Stance } from "./writer";

/** Rounded up, unless the value is there already but for rounding. */
const up = (value: number, step: number) => Math.ceil(value / step - 1e-6) * step;

function cover(part: CharPart, { t0, t1 }: Course): void {
  const end = part.start + part.dur;
  if (part.start > t0) {
    part.dur = end - t0;
    part.start = t0;
  }
  if (part.start + part.dur < t1) part.dur = t1 - part.start;
}

/** The layer that shows the character lasts as long as the motion, and the film as long as the layer. */
export function lengthenHost(cl: Layer, t1: number): void {
  const host = App.getLayer(cl.id);
  if (!host) return;
  const end = timeAround([host], t1, App.project.comp.fps);
  if (host.start + host.dur < end) host.dur = end - host.start;
  const reached = host.start + host.dur;
  if (reached > App.project.comp.duration) Project.setComp({ duration: up(reached, 1) });
}

export function lengthenComp(comp: Composition, t1: number): void {
  if (t1 > comp.duration) comp.duration = Number(up(t1, 0.1).toFixed(1));
}

function stanceOf(character: CharHandle, def: MotionDef, options: MotionOptions): Stance {
  const { motion = "", arm, armAware, nearArm, armSrc, savedFacing } = options;
  const facing = sides.resolveFacing(character, options);
  const gesture = nearArm !== false && ARM_GESTURE.includes(motion);
  const oneArm = armAware || def.armAware || def.armGesture || gesture;
  const chosen = arm === "L" || arm === "R" ? arm : sides.nearArm(character, facing);
  return {
    facing,
    saved: savedFacing ?? def.facingSaved,
    arm: oneArm ? chosen : undefined,
    authored: armSrc ?? def.armSrc ?? "R",
    aside: showsSide(character),
  };
}

/**
 * Writes a motion as ordinary keyframes, from the pose at the beginning back to the same pose. The entry for others is
 * `CharRig.applyMotion`, which also makes a block of them.
 */
export function writeMotion(character: CharHandle, options: MotionOptions): MotionResult | null {
  const def =
    options.def ?? (Object.hasOwn(MOTIONS, options.motion ?? "") ? MOTIONS[options.motion!] : undefined);
  if (!def || !character) return null;
  const tracks = def.tracks.filter(isTrack);
  const comp = Project.getCompData(character.compId)?.comp ?? App.project.comp;
  const course = courseOf(character, def, options, comp.fps || 30);
  const stance = stanceOf(character, def, options);
  character.skel ??= skeletonOf(character);
  const writer = new MotionWriter(character, course, stance);
  App.edit(`Chuyển động: ${def.label}`, () => {
    CharRig.withComp(character.compId, () => {
      lengthenComp(comp, course.t1);
      for (const part of Object.values(character.parts)) cover(part, course);
      for (const track of tracks) writer.write(track);
    });
    if (character.cl) lengthenHost(character.cl, course.t1);
  });
  Renderer.request();
  return { layers: writer.properties, keys: writer.count };
}
