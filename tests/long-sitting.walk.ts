import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

/**
 * Number of films that the test makes without reloading the page. People leave the editor open for days, so memory
 * that is never freed would add up.
 */
const FILM_COUNT = 3;
/** Number of times that the test edits each film before the export. */
const EDITS_PER_FILM = 35;

let app: Driver;
/** Ids of the browser's media players that are open now. */
const players = new Set<string>();

/** Records all object URLs that the page creates. */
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
  // Requests for a revoked object URL fail, and the browser logs them.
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

/** Returns how many objects the browser holds for the page. */
async function browserObjects() {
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

/** Splits the clip, plays it, deletes the second part and undoes everything, again and again. */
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

async function makeFilm(file: string, rounds: number): Promise<void> {
  await app.drop(".tl-rows", media(file));
  await app.page.waitForFunction(() => window.App.project.layers.length === 1);
  await edit(rounds);
  await app.keys("Control+M");
  await app.saveExport();
  await app.click(".dlg-foot .btn:not(.primary)");
  // Only the clip in the project may have a player. This is checked before the project is closed, because closing
  // also frees players that undo steps still hold.
  await expect.poll(() => players.size).toBe(1);
  await app.eval(() => window.App.Projects.create());
}

test("after a long sitting the browser holds no more than before", { timeout: 600_000 }, async () => {
  await makeFilm("song.mp3", 1);
  await expect.poll(browserObjects).toMatchObject({ players: 0, addresses: 0 });
  const before = await browserObjects();
  for (let i = 0; i < FILM_COUNT; i++)
    await makeFilm(i % 2 ? "counter-sound.mp4" : "song.mp3", EDITS_PER_FILM);
  await expect.poll(browserObjects).toEqual(before);
});

test("a closed project leaves no layer in memory, even if one was copied from it", async () => {
  await app.load();
  await app.eval(async () => {
    const { App } = window;
    App.edit("Vẽ", () => {
      for (const type of ["solid", "text", "drawing"]) App.Project.addLayer(type);
    });
    const [drawing, text] = App.project.layers;
    App.Matte?.set([text!], drawing!, { mode: "alpha" });
    App.LayerClip?.copy([text!]);
    const left = App.project.layers.flatMap((layer) => [new WeakRef(layer), new WeakRef(layer.rt)]);
    Object.assign(window, { left });
    // The timeline shows the layers once before the project is closed.
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
    App.Project.newProject();
  });
  const countLeft = async () => {
    await app.cdp.send("HeapProfiler.collectGarbage");
    return app.eval(() => {
      const { left } = window as unknown as { left: WeakRef<object>[] };
      return left.filter((one) => one.deref()).length;
    });
  };
  await expect.poll(countLeft).toBe(0);
});
