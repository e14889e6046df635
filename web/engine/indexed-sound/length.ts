import { soundLength } from "./copies";
import type { SoundLength, SoundMark } from "./quick";

/** If a known length differs from the true one by more than this many seconds, it was a wrong guess of the browser. */
const TOLERANCE = 0.1;
/**
 * Some encoders store the length of a sound in the file. If the sound is shorter than that by more than this many
 * seconds, its end counts as missing.
 */
const MAX_MISSING_SECONDS = 0.5;

/** Returns the true length of a sound in seconds, or the `known` one if that is almost right. */
export const corrected = (known: number, { end }: Pick<SoundLength, "end">): number =>
  Math.abs(end - known) > TOLERANCE ? end : known;

/**
 * Finds the true length of a sound file whose length browsers can only guess; `known` is their guess. Resolves to null
 * for other files. `isCut`: whether the end of the sound is missing.
 */
export async function trueLength(
  file: Blob,
  known: number,
): Promise<{ duration: number; isCut: boolean; marks: SoundMark[] | undefined } | null> {
  const sound = await soundLength(file);
  if (!sound) return null;
  const { end, noted, marks } = sound;
  return { duration: corrected(known, sound), isCut: noted > end + MAX_MISSING_SECONDS, marks };
}
