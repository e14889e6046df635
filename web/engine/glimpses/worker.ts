import { type Answer, distance, type Order, type PreviewRequest } from "./orders";
import { PreviewDecoder, secondsOf } from "./passage";
import { shrunk } from "./shrink";

const MAX_OPEN_DECODERS = 4;

const files = new Map<string, Blob>();
const requests = new Map<number, PreviewRequest>();
const decoders = new Map<string, Promise<PreviewDecoder>>();
/** Films whose decoder has failed once. Browsers sometimes take a decoder away, so each film gets a second one. */
const failed = new Set<string>();
let working = false;

const answer = (message: Answer, transfer: Transferable[] = []) => postMessage(message, { transfer });

function decoderOf(url: string): Promise<PreviewDecoder> {
  const passage = decoders.get(url) ?? PreviewDecoder.open(files.get(url)!);
  decoders.delete(url);
  decoders.set(url, passage);
  for (const [oldest, one] of decoders) {
    if (decoders.size <= MAX_OPEN_DECODERS) break;
    decoders.delete(oldest);
    one.then((old) => old.close()).catch(() => {});
  }
  return passage;
}

/** Removes a finished request, unless a newer one of the same clip has replaced it. */
function removeRequest(wish: PreviewRequest): void {
  if (requests.get(wish.who) === wish) requests.delete(wish.who);
}

/** Decodes one picture on the way to the requested one. It is scaled down and sent only if it is an improvement. */
async function decodeNext(wish: PreviewRequest): Promise<void> {
  const { url, time } = wish;
  const passage = await decoderOf(url);
  const wanted = await passage.packetAt(time);
  const exact = secondsOf(wanted.microsecondTimestamp);
  if (wish.isFast && wish.nearest !== null) {
    const key = secondsOf((await passage.keyframeBefore(wanted)).microsecondTimestamp);
    // The playhead will be elsewhere before a nearer picture is decoded.
    if (distance(key, time) >= distance(wish.nearest, time)) return removeRequest(wish);
  }
  const frame = wish.nearest === exact ? null : await passage.decodeTowards(wanted);
  if (!frame) {
    removeRequest(wish);
    return answer({ done: wish });
  }
  const begin = secondsOf(frame.timestamp);
  const nearer = wish.nearest === null || distance(begin, time) + wish.stride < distance(wish.nearest, time);
  try {
    if (begin !== exact && !nearer) return;
    wish.nearest = begin;
    const picture = await shrunk(frame, passage.turn);
    answer({ url, time: begin, picture }, [picture]);
  } finally {
    frame.close();
  }
}

function fail({ who, url }: PreviewRequest): void {
  decoders
    .get(url)
    ?.then((passage) => passage.close())
    .catch(() => {});
  decoders.delete(url);
  if (failed.has(url)) {
    requests.delete(who);
    answer({ refused: url });
  }
  failed.add(url);
}

async function work(): Promise<void> {
  working = true;
  while (requests.size) {
    for (const wish of requests.values()) {
      await decodeNext(wish).catch(() => fail(wish));
    }
    // The pause lets messages with new requests arrive.
    await new Promise((resolve) => setTimeout(resolve));
  }
  working = false;
}

addEventListener("message", ({ data }: MessageEvent<Order>) => {
  if ("file" in data) files.set(data.url, data.file);
  else if ("away" in data) requests.delete(data.away);
  else {
    requests.set(data.wish.who, data.wish);
    if (!working) work();
  }
});
