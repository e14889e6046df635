/** A clip's request for the preview picture at a time of its film. */
export interface PreviewRequest {
  /** Number of the clip. Its new request replaces the previous one. */
  readonly who: number;
  url: string;
  time: number;
  /** Start of the nearest picture that is already stored, in seconds; null if there is none. */
  nearest: number | null;
  /**
   * On the way to the requested picture, the decoder passes other pictures. The worker also sends such a picture if
   * it is nearer to the requested time than `nearest` by this many seconds.
   */
  stride: number;
  /** Whether the playhead moves faster than any decoder. Then only keyframes can be decoded in time. */
  isFast: boolean;
}

export type Order =
  | { wish: PreviewRequest }
  /** Cancels the request of the clip with this number. */
  | { away: number }
  /** Registers a film's file. Later requests name the film by its URL. */
  | { url: string; file: Blob };

export type Answer =
  | { url: string; time: number; picture: ImageBitmap }
  /** No better picture will come for this request. */
  | { done: PreviewRequest }
  /** The film with this URL can't be decoded, only played by a media element. */
  | { refused: string };

/**
 * Seconds added to the distance of pictures that start after the requested time, so that earlier ones are preferred.
 * This is longer than a picture lasts.
 */
const LATER_PENALTY_SECONDS = 0.1;

/** Returns the distance in seconds between a picture that starts at `begin` and the requested time. */
export const distance = (begin: number, time: number): number =>
  begin <= time ? time - begin : begin - time + LATER_PENALTY_SECONDS;
