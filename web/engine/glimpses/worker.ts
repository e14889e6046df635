import { type Answer, distance, type Order, type Wish } from "./orders";
import { Passage, secondsOf } from "./passage";
import { shrunk } from "./shrink";

const MOST_OPEN = 4;

const files = new Map<string, Blob>();
const wishes = new Map<number, Wish>();
const passages = new Map<string, Promise<Passage>>();
/** Films whose decoder has failed: browsers take it away now and then, so that each gets a second one. */
const failed = new Set<string>();
let working = false;

const answer = (message: Answer, transfer: Transferable[] = []) => postMessage(message, { transfer });

function passageOf(url: string): Promise<Passage> {
  const passage = passages.get(url) ?? Passage.open(files.get(url)!);
  passages.delete(url);
  passages.set(url, passage);
  for (const [oldest, one] of passages) {
    if (passages.size <= MOST_OPEN) break;
    passages.delete(oldest);
    one.then((old) => old.close()).catch(() => {});
  }
  return passage;
}

/** Nothing more for a wish, unless another one has replaced it. */
function rest(wish: Wish): void {
  if (wishes.get(wish.who) === wish) wishes.delete(wish.who);
}

/** One picture on the way to what is wanted; what helps nobody is not made small. */
async function goOn(wish: Wish): Promise<void> {
  const { url, time } = wish;
  const passage = await passageOf(url);
  const wanted = await passage.at(time);
  const exact = secondsOf(wanted.microsecondTimestamp);
  if (wish.isFast && wish.nearest !== null) {
    const key = secondsOf((await passage.keyOf(wanted)).microsecondTimestamp);
    // The hand will be elsewhere before anything nearer comes.
    if (distance(key, time) >= distance(wish.nearest, time)) return rest(wish);
  }
  const frame = wish.nearest === exact ? null : await passage.towards(wanted);
  if (!frame) {
    rest(wish);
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

function fail({ who, url }: Wish): void {
  passages
    .get(url)
    ?.then((passage) => passage.close())
    .catch(() => {});
  passages.delete(url);
  if (failed.has(url)) {
    wishes.delete(who);
    answer({ refused: url });
  }
  failed.add(url);
}

async function work(): Promise<void> {
  working = true;
  while (wishes.size) {
    for (const wish of wishes.values()) {
      await goOn(wish).catch(() => fail(wish));
    }
    // Lets new wishes in.
    await new Promise((resolve) => setTimeout(resolve));
  }
  working = false;
}

addEventListener("message", ({ data }: MessageEvent<Order>) => {
  if ("file" in data) files.set(data.url, data.file);
  else if ("away" in data) wishes.delete(data.away);
  else {
    wishes.set(data.wish.who, data.wish);
    if (!working) work();
  }
});
