import type { Layer } from "../../../core/records";
import type { Channel, Measured } from "../amplitude-api";

/**
 * Data of an amplitude layer: the measured loudness of a sound, and where the sound came from. `srcId` and `srcName`
 * belong to the layer whose sound was measured, and `mediaId` to its media file.
 */
export interface AmplitudeData extends Measured {
  channel?: Channel;
  smooth?: number;
  gain?: number;
  srcName?: string;
  srcId?: string;
  mediaId?: string;
}

export const EMPTY: AmplitudeData = { fps: 30, count: 0, values: "", duration: 0 };

export const isAmplitude = (layer: Layer | null | undefined): layer is Layer => layer?.type === "amplitude";

export const dataOf = ({ data }: Layer) => data as Partial<AmplitudeData>;

export const rateOf = (layer: Layer): number => Number(dataOf(layer).fps) || 30;

const letters = (bytes: Uint8Array): string =>
  Array.from(bytes, (byte) => String.fromCharCode(byte)).join("");

export const encode = (bytes: Uint8Array): string => btoa(letters(bytes));

/**
 * Decodes the loudness that a layer stores as text. Returns one byte per frame, or nothing if the text is damaged.
 */
export function decode(text: unknown): Uint8Array {
  try {
    return Uint8Array.from(atob(String(text ?? "")), (letter) => letter.charCodeAt(0));
  } catch {
    return new Uint8Array();
  }
}

/** Returns the loudness that the layer stores, one byte per frame. The decoded bytes are kept in `rt.vals`. */
export function bytesOf(layer: Layer): Uint8Array {
  const { rt } = layer;
  const { values } = dataOf(layer);
  // Undo may have changed the stored text (`values`) since it was decoded. Then decode it again.
  if (!rt.vals || rt.valsText !== values) Object.assign(rt, { vals: decode(values), valsText: values });
  return rt.vals!;
}
