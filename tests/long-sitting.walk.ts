import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

/** People leave the editor open for days: whatever each piece of work leaves behind would add up. */
const SITTINGS = 3;
const ROUNDS = 35;

let app: Driver;
/** The browser's players that are open now. */
const players = new Set<string>();

/** Keeps the addresses of all objects that the page makes one for. */
function noteAddresses(): void {
  const { createObjectURL } = URL;
  const made: string[] = [];
  Object.assign(window, { made });
  URL.createObjectURL = (object) => {
    made.push(createObjectURL.call(URL, object));
    return made.at(-1)!;
  };
}

beforeAll(async () => {
  app = await Driver.open({ roundTrip: false });
  // Addresses that were given back can't be asked for.
  app.expected = /ERR_FILE_NOT_FOUND/;
  await app.context.addInitScript(noteAddresses);
  await app.cdp.send("Performance.enable");
  app.cdp.on("Media.playerEventsAdded", ({ playerId, events }) => {
    for (const { value } of events) {
      if (value.includes("kWebMediaPlayerCreated")) players.add(playerId);
      if (value.includes("kWebMediaPlayerDestroyed")) players.delete(playerId);
    }
  });
  await app.cdp.send("Media.enable");
  await app.load();
});
afterAll(() => app?.close());

const addresses = () =>
  app.eval(async () => {
    const { made } = window as unknown as { made: string[] };
    const answers = made.splice(0).map(async (address) => {
      const answer = await fetch(address).catch(() => null);
      await answer?.body?.cancel();
      return answer ? [address] : [];
    });
    made.push(...(await Promise.all(answers)).flat());
    return made.length;
  });

/** What the browser holds for the page. */
async function held() {
  await app.cdp.send("HeapProfiler.collectGarbage");
  const { metrics } = await app.cdp.send("Performance.getMetrics");
  const count = (name: string) => metrics.find((metric) => metric.name === name)!.value;
  return {
    players: players.size,
    soundNodes: count("AudioHandlers"),
    workers: count("WorkerGlobalScopes"),
    addresses: await addresses(),
  };
}

/** Cuts the clip, listens to the cut, deletes the second piece and changes the mind about it, again and again. */
const edit = (rounds: number) =>
  app.eval(async (rounds) => {
    const { App } = window;
    const { Engine, History } = App;
    for (let i = 0; i < rounds; i++) {
      const [clip] = App.project.layers;
      App.setSelection([clip!.id]);
      Engine.seek(0.5);
      App.runCommand("layer.split");
      const piece = App.project.layers.find(({ id }) => id !== clip!.id)!;
      Engine.play();
      await new Promise((next) => setTimeout(next, 60));
      App.setSelection([piece.id]);
      App.runCommand("edit.delete");
      Engine.pause();
      History.undo();
      History.redo();
      History.undo();
      History.undo();
      if (App.project.layers.length !== 1) throw new Error("A piece was left behind.");
    }
  }, rounds);

async function sit(file: string, rounds: number): Promise<void> {
  await app.drop(".tl-rows", media(file));
  await app.page.waitForFunction(() => window.App.project.layers.length === 1);
  await edit(rounds);
  await app.keys("Control+M");
  await app.click("text=Bắt đầu xuất");
  await app.page.getByText("Xong!").waitFor({ timeout: 60_000 });
  await app.click(".dlg-foot .btn:not(.primary)");
  // Only the clip in the project has one. Closing the project would also end those that undo steps still hold.
  await expect.poll(() => players.size, { timeout: 60_000 }).toBe(1);
  await app.eval(() => window.App.Projects.create());
}

test("after a long sitting the browser holds no more than before", { timeout: 600_000 }, async () => {
  await sit("song.mp3", 1);
  await expect.poll(held, { timeout: 60_000 }).toMatchObject({ players: 0, addresses: 0 });
  const before = await held();
  for (let i = 0; i < SITTINGS; i++) await sit(i % 2 ? "counter-sound.mp4" : "song.mp3", ROUNDS);
  await expect.poll(held, { timeout: 60_000 }).toEqual(before);
});
