import { type Answer, distance, type Order, type PreviewRequest } from "./orders";
import { PreviewDecoder, secondsOf } from "./passage";
import { shrunk } from "./shrink";

const MAX_OPEN_DECODERS = 4;

const files = new Map<string, Blob>();
const requests = new Map<number, PreviewRequest>();
const decoders = new Map<string, Promise<PreviewDecoder>>();
/** Films whose decoder has failed once. Browsers sometimes take a decoder away, so each film gets a second one. */
const failed = new Set<string>();
let isWorking = false;
let hasGraphicsCard = false;

const answer = (message: Answer, transfer: Transferable[] = []) => postMessage(message, { transfer });

function decoderOf(url: string): Promise<PreviewDecoder> {
  const decoder = decoders.get(url) ?? PreviewDecoder.open(files.get(url)!, hasGraphicsCard);
  decoders.delete(url);
  decoders.set(url, decoder);
  for (const [oldest, one] of decoders) {
    if (decoders.size <= MAX_OPEN_DECODERS) break;
    decoders.delete(oldest);
    one.then((old) => old.close()).catch(() => {});
  }
  return decoder;
}

/** Removes a finished request, unless a newer one of the same clip has replaced it. */
function removeRequest(request: PreviewRequest): void {
  if (requests.get(request.clipNumber) === request) requests.delete(request.clipNumber);
}

/**
 * Decodes one picture. Is called again until the requested picture is reached. If the decoded picture is clearly
 * nearer to the requested time than the one that the page already has, a small version of it is sent to the page.
 */
async function decodeNext(request: PreviewRequest): Promise<void> {
  const { url, time } = request;
  const decoder = await decoderOf(url);
  const wanted = await decoder.packetAt(time);
  const exact = secondsOf(wanted.microsecondTimestamp);
  if (request.isFast && request.nearest !== null) {
    const key = secondsOf((await decoder.keyframeBefore(wanted)).microsecondTimestamp);
    // The playhead moves so fast that there is only time to decode a keyframe. If the page already has a picture that
    // is at least as near to the requested time, nothing needs to be decoded.
    if (distance(key, time) >= distance(request.nearest, time)) return removeRequest(request);
  }
  const frame = request.nearest === exact ? null : await decoder.decodeTowards(wanted);
  if (!frame) {
    removeRequest(request);
    return answer({ done: request });
  }
  const begin = secondsOf(frame.timestamp);
  const nearer =
    request.nearest === null || distance(begin, time) + request.stride < distance(request.nearest, time);
  try {
    if (begin !== exact && !nearer) return;
    request.nearest = begin;
    const picture = await shrunk(frame, decoder.turn, hasGraphicsCard);
    answer({ url, time: begin, picture }, [picture]);
  } finally {
    frame.close();
  }
}

function fail({ clipNumber, url }: PreviewRequest): void {
  decoders
    .get(url)
    ?.then((decoder) => decoder.close())
    .catch(() => {});
  decoders.delete(url);
  if (failed.has(url)) {
    requests.delete(clipNumber);
    answer({ refused: url });
  }
  failed.add(url);
}

async function work(): Promise<void> {
  isWorking = true;
  while (requests.size) {
    for (const request of requests.values()) {
      await decodeNext(request).catch(() => fail(request));
    }
    // The pause lets messages with new requests arrive.
    await new Promise((resolve) => setTimeout(resolve));
  }
  isWorking = false;
}

addEventListener("message", ({ data }: MessageEvent<Order>) => {
  if ("file" in data) {
    files.set(data.url, data.file);
    hasGraphicsCard = data.hasCard;
  } else if ("cancelledClip" in data) requests.delete(data.cancelledClip);
  else {
    requests.set(data.request.clipNumber, data.request);
    if (!isWorking) work();
  }
});
