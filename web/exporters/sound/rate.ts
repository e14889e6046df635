import type { Stereo } from "./api";

const HEADER_BYTES = 44;
const FLOAT_BYTES = 4;
const FLOAT_FORMAT = 3;

/** Returns a WAV file with the unconverted samples. */
function wavOf(channels: readonly Float32Array[], rate: number): ArrayBuffer {
  const count = channels.length;
  const frameBytes = count * FLOAT_BYTES;
  const bytes = channels[0].length * frameBytes;
  const file = new ArrayBuffer(HEADER_BYTES + bytes);
  const view = new DataView(file);
  const text = (at: number, letters: string) =>
    new Uint8Array(file, at).set(new TextEncoder().encode(letters));
  text(0, "RIFF");
  view.setUint32(4, HEADER_BYTES - 8 + bytes, true);
  text(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, FLOAT_FORMAT, true);
  view.setUint16(22, count, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * frameBytes, true);
  view.setUint16(32, frameBytes, true);
  view.setUint16(34, FLOAT_BYTES * 8, true);
  text(36, "data");
  view.setUint32(40, bytes, true);
  const samples = new Float32Array(file, HEADER_BYTES);
  for (const [channel, sound] of channels.entries()) {
    for (let i = 0; i < sound.length; i++) samples[i * count + channel] = sound[i];
  }
  return file;
}

/**
 * Converts a sound to another sample rate. The browser's decoder does this in the background and with good quality, but
 * only for files. So the sound is passed to it as a file.
 */
export async function convertRate([left, right]: Stereo, from: number, to: number): Promise<Stereo> {
  const file = wavOf(left === right ? [left] : [left, right], from);
  const sound = await new OfflineAudioContext(1, 1, to).decodeAudioData(file);
  const converted = sound.getChannelData(0);
  return [converted, left === right ? converted : sound.getChannelData(1)];
}
