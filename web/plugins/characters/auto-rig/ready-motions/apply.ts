import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { writeAlong } from "../../../../model/pieces";
import { Project } from "../../../../model/project/api";
import { extendFigure } from "../../../../model/project/figure-span";
import { continueMovement } from "../../../../model/project/going-on";
import { hostInPlace, lengthen } from "../../../../model/project/lengthen";
import { watchOverruled } from "../../../../tools/overruled";
import type { MotionDef, MotionOptions, MotionResult } from "../../auto-rig-api";
import { type CharHandle, type CharPart, CharRig } from "../../auto-rig-api";
import { type Course, courseOf } from "./course";
import { ARM_GESTURE, MOTIONS } from "./presets";
import { showsSide, sides, skeletonOf } from "./sides";
import { isTrack, MotionWriter, restOf, type Stance } from "./writer";

/**
 * Returns the clips that show the body part during the motion, in order of time. A part may have been cut into
 * several clips.
 */
function clipsDuring(part: CharPart, { t0, t1 }: Course): CharPart[] {
  const layer = App.getLayer(part.id);
  return layer ? writeAlong(layer, t0, t1, (clip) => clip) : [part];
}

/**
 * The body parts of a character may have been cut into clips. Returns several characters, each with at most one clip of
 * every body part, so that a motion can be written to all clips one after another.
 */
function splitByClips(character: CharHandle, course: Course): CharHandle[] {
  const { skel: skeleton, compId, cl: hostLayer } = character;
  const movesBones = moversOf(character).some(({ id }) => id === skeleton?.id);
  // A motion that moves bones writes its keyframes to the skeleton. So it needs the clips of the skeleton, not those of
  // the pictures.
  if (skeleton && movesBones)
    return writeAlong(skeleton, course.t0, course.t1, (clip) => ({
      ...App.Skeleton!.proxyChar(clip),
      compId,
      cl: hostLayer,
    }));
  const parts = Object.entries(character.parts).map(
    ([part, one]) => [part, clipsDuring(one, course)] as const,
  );
  const maxClips = Math.max(1, ...parts.map(([, clips]) => clips.length));
  return Array.from({ length: maxClips }, (_, i) => {
    const partsWithClip = parts.filter(([, clips]) => clips[i]);
    return {
      ...character,
      parts: Object.fromEntries(partsWithClip.map(([part, clips]) => [part, clips[i]!])),
    };
  });
}

/** Returns the layers that a motion moves: the character's body parts, or their skeleton if these parts are bones. */
function moversOf({ parts }: CharHandle): Layer[] {
  // The id of a bone consists of its skeleton's id, a "#" and the bone's own id.
  const ids = new Set(Object.values(parts).map(({ id }) => id.split("#")[0]!));
  return [...ids].flatMap((id) => App.getLayer(id) ?? []);
}

/**
 * Returns in which direction the character looks and which arm makes the motion, both now and in the original motion.
 */
function stanceOf(character: CharHandle, def: MotionDef, options: MotionOptions, t0: number): Stance {
  const { motion = "", arm, armAware, nearArm, armSrc, savedFacing } = options;
  const facing = sides.resolveFacing(character, { ...options, t0 });
  const gesture = nearArm !== false && ARM_GESTURE.includes(motion);
  const oneArm = armAware || def.armAware || def.armGesture || gesture;
  const chosen = arm === "L" || arm === "R" ? arm : sides.nearArm(character, facing);
  return {
    facing,
    recordedFacing: savedFacing ?? def.facingSaved,
    arm: oneArm ? chosen : undefined,
    recordedArm: armSrc ?? def.armSrc ?? "R",
    isSeenFromSide: showsSide(character),
  };
}

function carryOn(host: Layer | null, writers: readonly MotionWriter[]): void {
  const written = new Set(writers.flatMap((writer) => [...writer.written]));
  for (const { layer, key, source } of continueMovement(host, written, { restOf })) {
    const isHeld = writers.some(({ held }) => held.has(source));
    App.MotionStrength?.collect(layer, "", key, isHeld);
  }
}

/**
 * Writes a motion, such as walking, as ordinary keyframes. The motion begins and ends in the character's pose at the
 * start time.
 *
 * Call `CharRig.applyMotion` instead of this function. It also combines the new keyframes into one bar on the
 * timeline.
 */
export function writeMotion(character: CharHandle, options: MotionOptions): MotionResult | null {
  const def =
    options.def ?? (Object.hasOwn(MOTIONS, options.motion ?? "") ? MOTIONS[options.motion!] : undefined);
  if (!def || !character) return null;
  const tracks = def.tracks.filter(isTrack);
  const comp = Project.getCompData(character.compId)?.comp ?? App.project.comp;
  const course = courseOf(character, def, options, util.fpsOf(comp.fps));
  const skel = skeletonOf(character);
  const stance = stanceOf({ ...character, skel }, def, options, course.t0);
  const [first] = App.edit(`Chuyển động: ${def.label}`, () => {
    const host = App.getLayer(character.cl?.id) ?? hostInPlace(comp.id);
    const t1 = lengthen(comp.id, course.t1, { host, stepsPerSecond: 10 });
    const writers = CharRig.withComp(character.compId, () => {
      const movers = moversOf(character);
      const times = [1, 2, 3, 4].map((part) => course.t0 + (part / 5) * (course.t1 - course.t0));
      const tellOverruled = watchOverruled(movers, ["pos", "rotation"], times, "không theo chuyển động");
      extendFigure(movers, course.t0, t1);
      const written = splitByClips(character, course).map((figure) => {
        const writer = new MotionWriter({ skel, ...figure }, course, stance);
        for (const track of tracks) writer.write(track);
        return writer;
      });
      tellOverruled();
      return written;
    });
    carryOn(host, writers);
    return writers;
  });
  Renderer.request();
  return { layers: first!.properties, keys: first!.count };
}
