/** Number of straight segments that approximate how a soft round tip fades from its centre to its edge. */
const EDGE_STEPS = 16;

const smoothstep = (x: number) => x * x * (3 - 2 * x);

/** Returns the opacity (0 to 1) of a round brush tip at the fraction `t` of its radius. `hardness` is in percent. */
function coverAt(hardness: number, t: number): number {
  const hard = hardness / 100;
  return t <= hard ? 1 : 1 - smoothstep((t - hard) / Math.max(0.000001, 1 - hard));
}

const PROFILE_ENTRIES = 1024;
/** Radius of a soft brush tip's bright core, as a fraction of the tip's radius. */
export const CORE_RADIUS = 0.6;

/**
 * Glowing brushes paint lines that are whiter in the middle. Returns a table that tells how white a dab is (0 to
 * 255), indexed by the squared distance from its centre. `core`: whiteness at the centre, in percent.
 */
export const coreOf = (core: number): Uint8Array =>
  Uint8Array.from(
    { length: PROFILE_ENTRIES + 1 },
    (_, i) => 2.55 * core * Math.max(0, 1 - Math.sqrt(i / PROFILE_ENTRIES) / CORE_RADIUS) + 0.5,
  );

/**
 * Returns a table with the opacity of a round brush tip. The table is indexed by the squared distance from the
 * centre, so that no square root is needed per pixel.
 */
export function profileOf(hardness: number): Float32Array {
  return Float32Array.from({ length: PROFILE_ENTRIES + 1 }, (_, i) => {
    const place = Math.sqrt(i / PROFILE_ENTRIES) * EDGE_STEPS;
    const step = Math.min(EDGE_STEPS - 1, Math.floor(place));
    const [from, to] = [step, step + 1].map((s) => coverAt(hardness, s / EDGE_STEPS)) as [number, number];
    return from + (to - from) * (place - step);
  });
}
