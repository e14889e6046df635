/**
 * Each part of a sound directly follows the previous one, unless the file gives it a time that is earlier or later by
 * more than this. Smaller differences are inexact times, and following them would be audible as clicks.
 */
const MAX_TIME_ERROR_SECONDS = 0.04;
/**
 * On a busy computer, recorders may write wrong times for a few packets. So if a packet's time is wrong by less than
 * `MIN_GAP_SECONDS`, there is only a gap in the sound if at least `MIN_LATE_PACKETS` packets in a row have wrong times.
 */
const MIN_GAP_SECONDS = 0.15;
const MIN_LATE_PACKETS = 8;

/** Tells packets with slightly wrong times from real gaps in the sound. */
export class PacketTimes {
  /** Number of packets in a row whose time doesn't fit the sound before them. */
  #latePackets = 0;

  /**
   * Whether a packet directly follows the previous one. `error`: the time that the file gives to the packet, minus the
   * time at which the previous packet ends, in seconds.
   */
  follows(error: number): boolean {
    const size = Math.abs(error);
    this.#latePackets = size > MAX_TIME_ERROR_SECONDS ? this.#latePackets + 1 : 0;
    if (size < MIN_GAP_SECONDS && this.#latePackets < MIN_LATE_PACKETS) return true;
    this.#latePackets = 0;
    return false;
  }
}
