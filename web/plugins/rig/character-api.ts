import type { Keyframe, Layer, PropValue } from "../../core/records";

/** A part of a character as motions see it: a layer, or a bone that stands in for one. */
export interface CharPart {
  id: string;
  start: number;
  dur: number;
  rotation: number;
  pos: PropValue;
  scale: PropValue;
  keys: Record<string, Keyframe[]>;
}

/** A character that motions can be written on. */
export interface CharHandle {
  compId: string;
  /** The layer that shows the character's composition. */
  cl: Layer | null;
  root: { rig: { height: number } };
  layers: Layer[];
  /** By the standard name of the part. */
  parts: Record<string, CharPart>;
  skeleton: "real" | "chibi";
  /** The skeleton layer whose bones the parts are. */
  skel?: Layer;
}

export interface MotionOptions {
  motion: string;
  duration?: number;
  facing?: "left" | "right";
}

/** Characters of standard parts and their motions. */
export interface CharRigApi {
  /** The standard name of the part that a layer's name stands for. */
  partKey(name: string): string | null;
  MOTIONS: Readonly<Record<string, { label: string }>>;
  /** Writes the motion as keyframes, as one undo step. */
  applyMotion(character: CharHandle, options: MotionOptions): { keys: number } | null;
}

declare module "../../core/app" {
  interface Namespaces {
    CharRig?: CharRigApi;
  }
}
