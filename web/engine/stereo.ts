/**
 * How much of each channel of a surround sound is heard on the left and on the right, in the order in which browsers
 * deliver the channels: left, right, centre, bass, back, sides.
 */
export type Shares = readonly [left: readonly number[], right: readonly number[]];

/**
 * Factor for the volume of the centre channel on each side. A surround channel gets the same factor, or half of it if
 * two surround channels are heard on that side.
 */
const SHARE = Math.SQRT1_2;
const HALF = SHARE / 2;

/**
 * How much of each channel is heard on the left and on the right, by the number of channels. The values for four and
 * six channels are those of browsers. For other numbers, browsers would play only the first two channels. The values
 * here mix in all of them, and make no sound louder than it would be with six channels. The bass channel isn't
 * needed, as the others contain the whole sound.
 *
 * The third of three channels is the centre. The fifth of seven channels is the middle of the back.
 */
const SHARES: Readonly<Record<number, Shares>> = {
  3: [
    [1, 0, SHARE],
    [0, 1, SHARE],
  ],
  4: [
    [0.5, 0, 0.5, 0],
    [0, 0.5, 0, 0.5],
  ],
  5: [
    [1, 0, SHARE, SHARE, 0],
    [0, 1, SHARE, 0, SHARE],
  ],
  6: [
    [1, 0, SHARE, 0, SHARE, 0],
    [0, 1, SHARE, 0, 0, SHARE],
  ],
  7: [
    [1, 0, SHARE, 0, HALF, HALF, 0],
    [0, 1, SHARE, 0, HALF, 0, HALF],
  ],
  8: [
    [1, 0, SHARE, 0, HALF, 0, HALF, 0],
    [0, 1, SHARE, 0, 0, HALF, 0, HALF],
  ],
};

/**
 * How much of each channel is heard on the left and on the right, for sounds with these four channels: left, right,
 * centre and back.
 */
export const SHARES_WITH_ONE_BACK: Shares = [
  [1, 0, SHARE, SHARE],
  [0, 1, SHARE, SHARE],
];

/**
 * Returns how much of each channel is heard on the left and on the right; undefined if the sound has no more than two
 * channels.
 */
export const sharesOf = (channels: number): Shares | undefined => SHARES[channels];

type Samples = Float32Array<ArrayBuffer>;

function mixed(channels: readonly Samples[], shares: readonly number[]): Samples {
  const sum = new Float32Array(channels[0]!.length);
  for (const [channel, share] of shares.entries()) {
    const samples = channels[channel]!;
    if (share) for (let i = 0; i < sum.length; i++) sum[i]! += share * samples[i]!;
  }
  return sum;
}

/**
 * Mixes a surround sound for two loudspeakers, in the same way everywhere: when clips are played, in films, and where
 * the loudness is measured. Returns the channels of a mono or stereo sound unchanged.
 */
export function forTwoLoudspeakers(channels: readonly Samples[]): readonly Samples[] {
  const shares = sharesOf(channels.length);
  return shares ? shares.map((side) => mixed(channels, side)) : channels.slice(0, 2);
}
