import { knownLength, rememberLength } from "./known-lengths";
import { copyExcerpt, type IndexedSound, indexQuickly, type SoundLength, type SoundMark } from "./quick";
import type { IndexingAnswer, IndexingOrder } from "./worker";

const answer = (message: IndexingAnswer) => postMessage(message);

const reports = {
  onStep: (marks: SoundMark[]) => answer({ step: true, marks }),
  onLength: (length: SoundLength) => answer({ length }),
};

async function lengthOf(file: Blob): Promise<IndexedSound | null> {
  const known = await knownLength(file);
  if (known) return known;
  const sound = await indexQuickly(file, "none", reports);
  if (sound) void rememberLength(file, sound);
  return sound;
}

/**
 * Reads MP3 and raw AAC files with the usual structure. If `from` is set, only the part that begins there is copied. If
 * `place` is "none", only the length is found. This worker contains little code, so it starts at once.
 */
addEventListener("message", async ({ data: { file, place, from } }: MessageEvent<IndexingOrder>) => {
  try {
    if (from) answer({ sound: await copyExcerpt(file, from) });
    else answer({ sound: await (place === "none" ? lengthOf(file) : indexQuickly(file, place, reports)) });
  } catch (error) {
    answer({ error });
  }
});
