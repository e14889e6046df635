export interface MotionOptions {
  motion: string;
  duration?: number;
  facing?: "left" | "right";
}

declare module "./rig-api" {
  interface CharRigApi {
    MOTIONS?: Readonly<Record<string, { label: string }>>;
    /** Writes the motion as keyframes, as one undo step. */
    applyMotion?(character: CharHandle, options: MotionOptions): { keys: number } | null;
  }
}
