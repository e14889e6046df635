import type { OutputFormat } from "mediabunny";
import { reasonOf } from "../../core/reasons";
import type { MediaItem } from "../../core/records";
import { UI } from "../../ui/api";
import { openInput } from "../decode/input";
import { playedSoundTrack } from "../decode/sound-track";
import { Media } from "./api";

/** Films that weren't imported because their pictures can't be decoded, though their sound can. */
export const filmsWithSoundOnly: MediaItem[] = [];

type Bunny = typeof import("mediabunny");

/** File formats for the codecs of sounds. The sound is copied into the file without being encoded again. */
const FORMATS: [RegExp, string, (bunny: Bunny) => OutputFormat][] = [
  [/^pcm/, "wav", ({ WavOutputFormat }) => new WavOutputFormat()],
  [/^mp3/, "mp3", ({ Mp3OutputFormat }) => new Mp3OutputFormat()],
  [/^(opus|vorbis)/, "ogg", ({ OggOutputFormat }) => new OggOutputFormat()],
  [/^flac/, "flac", ({ FlacOutputFormat }) => new FlacOutputFormat()],
  [/^/, "m4a", ({ Mp4OutputFormat }) => new Mp4OutputFormat()],
];

async function extractSound(file: Blob, name: string): Promise<File> {
  const bunny = await import("mediabunny");
  const input = await openInput(file);
  try {
    const played = await playedSoundTrack(input);
    const codec = (await played?.getCodec()) ?? "";
    const [, extension, format] = FORMATS.find(([pattern]) => pattern.test(codec))!;
    const output = new bunny.Output({ format: format(bunny), target: new bunny.BufferTarget() });
    const conversion = await bunny.Conversion.init({
      input,
      output,
      video: { discard: true },
      audio: (track) => ({ discard: track !== played }),
      showWarnings: false,
    });
    await conversion.execute();
    const own = `${name.replace(/\.[^.]+$/, "")} (tiếng).${extension}`;
    return new File([output.target.buffer!], own, { type: Media.mimeOf(own) });
  } finally {
    input.dispose();
  }
}

/**
 * Some films can't be imported because their pictures can't be decoded, only their sound. Asks the user whether to
 * import the sound of these films. Each film is offered only once.
 */
export async function offerSounds(): Promise<void> {
  const films = filmsWithSoundOnly.splice(0);
  if (!films.length) return;
  const names = films.map(({ name }) => `"${name}"`).join(", ");
  const question = `Hình của ${names} không đọc được ở đây, nhưng tiếng thì được. Lấy riêng phần tiếng vào dự án?`;
  if (!(await UI.confirm(question, "Lấy tiếng"))) return;
  for (const { file, name } of films) {
    try {
      await Media.importFiles([await extractSound(file!, name)]);
    } catch (error) {
      UI.toast(`Không lấy được tiếng của ${name}: ${reasonOf(error)}`, "error");
    }
  }
}
