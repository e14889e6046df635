import { copyExcerpt, indexQuickly, type SoundLength, type SoundMark } from "./quick";
import type { IndexingAnswer, IndexingOrder } from "./worker";

const answer = (message: IndexingAnswer) => postMessage(message);

const reports = {
  onStep: (marks: SoundMark[]) => answer({ step: true, marks }),
  onLength: (length: SoundLength) => answer({ length }),
};

/** This worker is small, so it starts at once. */
addEventListener("message", async ({ data: { file, place, from } }: MessageEvent<IndexingOrder>) => {
  try {
    answer({ sound: await (from ? copyExcerpt(file, from) : indexQuickly(file, place, reports)) });
  } catch (error) {
    answer({ error });
  }
});
