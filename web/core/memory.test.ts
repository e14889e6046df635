/*
 * Checks which entries are freed when several caches share one memory limit, and what a lookup
 * still returns. `pictures` and `films` both write the keys they free to the list `freed`. The
 * frame counter and the order of use are shared by all caches, so tests let entries age by drawing
 * frames.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "./app";
import { beginFrame, MemoryCache, type Missing, makeRoom, memoryHolders } from "./memory";

const LIMIT = 100;
const freed: string[] = [];

/** Returns a cache of numbers. Each number stands for an object of that many bytes. */
function cacheOf(id: string, until: (clear: () => void) => void = () => {}) {
  const free = (_: number, key: string) => void freed.push(key);
  return new MemoryCache<string, number>({ id, kind: "media", bytes: (thing) => thing, free, until });
}

async function drawFrames(count: number, draw = () => {}): Promise<void> {
  for (let i = 0; i < count; i++) {
    beginFrame();
    draw();
    // The microtask that ends a frame must run before the next `beginFrame`. Without this pause,
    // all rounds would count as one frame and nothing would age.
    await Promise.resolve();
  }
}

const [pictures, films] = [cacheOf("pictures"), cacheOf("films")];

beforeEach(() => {
  // Caches may use a fifth of the memory on a computer, so 5 * 100 bytes give a limit of 100.
  vi.stubGlobal("navigator", { deviceMemory: (5 * LIMIT) / 2 ** 30 });
});

afterEach(() => {
  for (const cache of [pictures, films]) cache.clear();
  vi.unstubAllGlobals();
  freed.length = 0;
});

test("what was not needed for the longest time makes room, whoever made it", async () => {
  pictures.keep("old", 40, "nothing");
  films.keep("older", 40, "nothing");
  await drawFrames(20, () => pictures.get("old"));
  await drawFrames(20);
  // 40 + 40 + 40 exceeds 100. `older` was unused for 40 frames and `old` for 20, so freeing
  // `older` is enough.
  pictures.keep("new", 40, "nothing");
  expect(freed).toEqual(["older"]);
  expect([pictures.bytes, films.bytes]).toEqual([80, 0]);
});

test("nothing that is on show goes, and whoever can do without more memory learns that there is none", async () => {
  pictures.keep("shown", 60, "nothing");
  films.keep("shown too", 60, "nothing");
  const draw = () => pictures.get("shown") && films.get("shown too");
  await drawFrames(20, draw);
  expect(makeRoom(1)).toBe(false);
  expect(freed).toEqual([]);
  await drawFrames(20, () => films.get("shown too"));
  // Room for 40 more means at most 60 in use. `shown` is now 20 frames old and goes, which leaves
  // exactly 60.
  expect(makeRoom(40)).toBe(true);
  expect(freed).toEqual(["shown"]);
});

test("only what still looks the same and lacks nothing now is given back", () => {
  const suffices = vi.fn((lack: Missing) => lack === "detail");
  App.Renderer = { isGoodEnough: suffices } as never;
  const version = {};
  pictures.keep("whole", 1, "nothing", version, 5);
  pictures.keep("rough", 2, "detail");
  pictures.keep("late", 3, "part");
  expect(pictures.get("whole", version, 5)).toBe(1);
  expect(pictures.get("whole", {}, 5)).toBeUndefined();
  expect(pictures.get("rough")).toBe(2);
  expect(pictures.get("late")).toBeUndefined();
  expect(pictures.at("late")).toBe(3);
});

test("nothing is left when the time of all things has ended", () => {
  const cache = cacheOf("until", (clear) => App.on("outdated", clear));
  cache.keep("a", 5, "nothing");
  cache.keep("a", 6, "nothing");
  cache.keep("b", 7, "nothing");
  expect(cache.take("b")).toBe(7);
  App.emit("outdated");
  // The first `a` comes from replacing 5 with 6, the second from the event. `b` was taken out
  // before, so it isn't freed.
  expect(freed).toEqual(["a", "a"]);
  expect(cache.bytes).toBe(0);
});

test("a user who asks for memory gets all but what the last frame has shown", async () => {
  pictures.keep("shown", 10, "nothing");
  pictures.keep("unseen", 20, "nothing");
  await drawFrames(2, () => pictures.get("shown"));
  const holder = memoryHolders.get("pictures")!;
  expect(holder.bytes()).toBe(30);
  // `unseen` is only two frames old, which would still protect it from `makeRoom`, but not here.
  holder.free!(true);
  expect(holder.bytes()).toBe(10);
});
