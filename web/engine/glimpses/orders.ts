/** The picture that a clip needs, in seconds of its file. */
export interface Wish {
  /** Whoever asks gives up what it asked for before. */
  readonly who: number;
  url: string;
  time: number;
  /** When the nearest picture begins that is already there. */
  nearest: number | null;
  /** By so many seconds a picture on the way must be nearer to be worth showing. */
  stride: number;
  /** The hand is faster than any decoder: only key frames come in time. */
  isFast: boolean;
}

export type Order =
  | { wish: Wish }
  /** Nothing more for this one. */
  | { away: number }
  /** A film that wishes will name. */
  | { url: string; file: Blob };

export type Answer =
  | { url: string; time: number; picture: ImageBitmap }
  /** Nothing better comes for this wish. */
  | { done: Wish }
  /** Only media elements can show it. */
  | { refused: string };

/** Longer than any picture lasts. */
const LATER = 0.1;

/** How far a picture is from the one of a time, in seconds: that one has begun before. */
export const distance = (begin: number, time: number): number =>
  begin <= time ? time - begin : begin - time + LATER;
