/** The soft edge of round tips goes by so many steps from the middle outwards. */
const STEPS = 16;

const smoothstep = (x: number) => x * x * (3 - 2 * x);

/** How much a round tip covers at a part of its radius; `hardness` is percent. */
function coverAt(hardness: number, t: number): number {
  const hard = hardness / 100;
  return t <= hard ? 1 : 1 - smoothstep((t - hard) / Math.max(0.000001, 1 - hard));
}

const ENTRIES = 1024;
/** The core ends at this part of the radius. */
export const CORE_ENDS = 0.6;

/** How white the middle of a shining stroke is, of 255, over the squared distance; `core` is percent. */
export const coreOf = (core: number): Uint8Array =>
  Uint8Array.from(
    { length: ENTRIES + 1 },
    (_, i) => 2.55 * core * Math.max(0, 1 - Math.sqrt(i / ENTRIES) / CORE_ENDS) + 0.5,
  );

/** The same as a list over the squared distance, which needs no root for each pixel. */
export function profileOf(hardness: number): Float32Array {
  return Float32Array.from({ length: ENTRIES + 1 }, (_, i) => {
    const place = Math.sqrt(i / ENTRIES) * STEPS;
    const step = Math.min(STEPS - 1, Math.floor(place));
    const [from, to] = [step, step + 1].map((s) => coverAt(hardness, s / STEPS)) as [number, number];
    return from + (to - from) * (place - step);
  });
}
