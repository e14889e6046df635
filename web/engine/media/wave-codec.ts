/** Codecs of old voice recorders, by the number that WAV files give them. Browsers can't play any of them. */
const RECORDER_CODECS = new Map([
  [0x02, "Microsoft ADPCM"],
  [0x11, "IMA ADPCM"],
  [0x20, "Yamaha ADPCM"],
  [0x22, "TrueSpeech"],
  [0x31, "GSM 6.10"],
  [0x42, "G.723.1"],
  [0x45, "G.726"],
  [0x64, "G.726"],
]);

/** The description of the sound is within this many bytes from the beginning of a WAV file. */
const HEAD_BYTES = 65_536;

/** Returns the name of a voice recorder's codec, if the file is a WAV file with such a codec. */
export async function recorderCodec(file: Blob): Promise<string | undefined> {
  const view = new DataView(await file.slice(0, HEAD_BYTES).arrayBuffer());
  const nameAt = (at: number) =>
    at + 4 > view.byteLength ? "" : String.fromCharCode(...new Uint8Array(view.buffer, at, 4));
  if (nameAt(0) !== "RIFF" || nameAt(8) !== "WAVE") return undefined;
  for (let at = 12; at + 10 <= view.byteLength; ) {
    if (nameAt(at) === "fmt ") return RECORDER_CODECS.get(view.getUint16(at + 8, true));
    const size = view.getUint32(at + 4, true);
    // Each part of a WAVE file begins at an even position.
    at += 8 + size + (size % 2);
  }
  return undefined;
}
