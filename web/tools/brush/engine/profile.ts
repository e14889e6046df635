/** The soft edge of round tips goes by so many steps from the middle outwards. */
export const STEPS = 16;

const smoothstep = (x: number) => x * x * (3 - 2 * x);

/** How much a round tip covers at a part of its radius; `hardness` is percent. */
export function coverAt(hardness: number, t: number): number {
  const hard = hardness / 100;
  return t <= hard ? 1 : 1 - smoothstep((t - hard) / Math.max(0.000001, 1 - hard));
}

const ENTRIES = 1024;

/** The same as a list over the squared distance, which needs no root for each pixel. */
export function profileOf(hardness: number): Float32Array {
  return Float32Array.from({ length: ENTRIES + 1 }, (_, i) => {
    const place = Math.sqrt(i / ENTRIES) * STEPS;
    const step = Math.min(STEPS - 1, Math.floor(place));
    const [from, to] = [step, step + 1].map((s) => coverAt(hardness, s / STEPS)) as [number, number];
    return from + (to - from) * (place - step);
  });
}
