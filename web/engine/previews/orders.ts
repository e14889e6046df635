/**
 * A clip's request for a small preview picture. `url`: URL of the clip's video file. `time`: time in this file, in
 * seconds, whose picture is requested.
 */
export interface PreviewRequest {
  /** Number of the clip that needs the picture. A new request with the same number replaces the previous one. */
  readonly clipNumber: number;
  url: string;
  time: number;
  /** Start time, in seconds, of the stored picture that is nearest to the requested time; null if none is stored. */
  nearest: number | null;
  /**
   * Before the decoder reaches the requested picture, it decodes earlier ones. The worker sends such a picture only
   * if it is at least this many seconds nearer to the requested time than the picture shown so far.
   */
  stride: number;
  /** Whether the playhead moves faster than any decoder. Then only keyframes can be decoded in time. */
  isFast: boolean;
}

export type Order =
  | { request: PreviewRequest }
  /** Cancels a clip's request. The value is the number of the clip, as in `PreviewRequest.clipNumber`. */
  | { cancelledClip: number }
  /**
   * Registers a film's file. Later requests name the film by its URL. `hasCard`: whether the browser draws with a
   * graphics card. Without one, it shows films in slightly different colours.
   */
  | { url: string; file: Blob; hasCard: boolean };

export type Answer =
  | { url: string; time: number; picture: ImageBitmap }
  /** The worker has finished this request and won't send any more pictures for it. */
  | { done: PreviewRequest }
  /** The film with this URL can't be decoded, only played by a media element. */
  | { refused: string };

/**
 * At a requested time, a film shows the picture that started before this time. So pictures that start later are less
 * suitable. When the nearest stored picture is searched, they count as this many seconds farther away.
 */
const LATER_PENALTY_SECONDS = 0.1;

/**
 * Returns how far a picture that starts at `begin` is from the requested time, in seconds. Pictures that start after
 * the requested time count as farther away, so that earlier ones are preferred.
 */
export const distance = (begin: number, time: number): number =>
  begin <= time ? time - begin : begin - time + LATER_PENALTY_SECONDS;
