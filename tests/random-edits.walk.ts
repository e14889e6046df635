import { afterAll, expect, test } from "vitest";
import { Driver } from "./driver";
import { savedText } from "./rules";

const driver = await Driver.open();
afterAll(() => driver.close());

/**
 * Runs in the page. Makes one random edit, as users do with the timeline, the viewer and the brush. Returns the
 * edit's name.
 */
function randomEdit(seed: number): string {
  const { App } = window;
  const { Project, Tracks, Anim, History, Inplace, project, state } = App;
  let n = seed;
  const randomBelow = (limit: number) => {
    n = (Math.imul(n ^ (n >>> 15), 0x2c1b3c6d) + 0x9e3779b9) >>> 0;
    return Math.floor(((n >>> 4) / 2 ** 28) * limit);
  };
  const randomItem = <T>(list: readonly T[]): T => list[randomBelow(list.length)] as T;
  /**
   * Returns a random time in seconds that is a multiple of three frames. Clips then never lie a single frame apart:
   * loading a project would close such a gap.
   */
  const randomTime = (frameCount: number) => randomBelow(frameCount / 3) / 10;
  const layer = randomItem(project.layers);
  const other = randomItem(project.layers);

  const add = (type: string) => {
    state.time = randomTime(200);
    App.runCommand(`layer.new.${type}`);
  };
  const paint = () => {
    const drawing = randomItem(project.layers.filter(({ type }) => type === "drawing"));
    const canvas = drawing?.rt.canvas;
    if (!canvas) return;
    const rect = { x: randomBelow(260), y: randomBelow(140), w: 60, h: 40 };
    const crop = () => {
      const piece = new OffscreenCanvas(rect.w, rect.h);
      piece.getContext("2d")!.drawImage(canvas, -rect.x, -rect.y);
      return piece;
    };
    const before = crop();
    const ctx = canvas.getContext("2d")!;
    ctx.fillStyle = `rgb(${randomBelow(256)} 90 40)`;
    ctx.fillRect(rect.x + 5, rect.y + 5, 30, 20);
    App.emit("layer:pixels", { id: drawing.id });
    History.pushPixel(drawing.id, rect, before, crop());
  };
  /** Edits that change a layer by other means than its own keyframes. */
  const driven: Record<string, () => unknown> = {
    expression: () => {
      const text = randomItem([
        "wiggle(2, 30)",
        "value",
        "thisComp.layer(1).transform.rotation",
        "amplitude() * 90",
      ]);
      layer.expr = { ...layer.expr, rotation: { on: true, text } };
    },
    link: () => {
      const sound = App.Amplitude!.list(true)[0];
      const link = { prop: "opacity", amp: sound?.id ?? "", min: 0, max: 50, thr: 5 };
      layer.links = [...(layer.links ?? []), link];
    },
    follow: () => {
      const [way] = App.Motion!.sources(layer);
      if (way) App.Motion!.attach([layer], way, { keyframes: true });
    },
    leave: () => App.Motion!.detach([layer]),
    hang: () => {
      const bones = project.layers.find(({ type }) => type === "skeleton");
      if (bones && bones !== layer)
        App.Skeleton!.attachRigid(layer, bones, randomItem(App.Skeleton!.BONES).id);
    },
    drop: () => App.Skeleton!.detachLayer(layer),
    bend: () => {
      const bones = project.layers.find(({ type }) => type === "skeleton");
      if (bones)
        Anim.setKey(bones, `bone:${randomItem(App.Skeleton!.BONES).id}`, randomTime(240), randomBelow(90));
    },
    strength: () => App.MotionStrength!.has(layer) && App.MotionStrength!.set(layer, randomBelow(200)),
    mask: () => App.Masks!.addEllipse(layer, 0, 0, 40, 30),
    grade: () => Object.assign(layer, { [randomItem(App.Color!.NAMES)]: randomBelow(100) }),
    warp: () => {
      const { id } = randomItem(App.DistortWarp!.PRESETS);
      App.DistortWarp!.applyWarpPreset(id, 0.5, { layer, t: state.time, noEdit: true });
    },
  };
  const edits: Record<string, () => unknown> = {
    ...driven,
    start: () => (layer.start = randomTime(240)),
    length: () => (layer.dur = randomTime(120) + 1),
    place: () => Anim.setValue(layer, "pos", [randomBelow(320), randomBelow(180)], state.time),
    turn: () => Anim.setValue(layer, "rotation", randomBelow(900) - 450, state.time),
    key: () => Anim.setKey(layer, "scale", randomTime(240), [randomBelow(200), 100]),
    fade: () => Anim.setKey(layer, "opacity", randomTime(240), randomBelow(100)),
    split: () => Project.split(layer, randomTime(240)),
    duplicate: () => Project.duplicate(layer),
    remove: () => Project.removeLayers([layer.id]),
    reorder: () => Project.moveLayer(layer.id, randomBelow(9)),
    parent: () => Project.setParent(layer, randomItem([other, other, null])),
    rowParent: () => Tracks.setRowParent(layer.row!, randomItem([other, other, null]), true),
    rowMatte: () => Tracks.setRowMatte(layer.row!, randomItem([other, null])),
    row: () => Tracks.moveToNewRow([layer, other], randomItem([other.row!, null])),
    join: () => Tracks.canJoin([layer], other.row!) && Tracks.moveToRow([layer], other.row!),
    cut: () => App.LayerClip.cut([layer, other]),
    paste: () => App.LayerClip.paste(),
    precompose: () => Project.precompose([layer, other]),
    nothing: () => {},
  };
  const moves: Record<string, () => unknown> = {
    solid: () => add("solid"),
    text: () => add("text"),
    drawing: () => add("drawing"),
    sound: () =>
      App.edit("sound", () => {
        const data = { fps: 30, count: 60, values: btoa("sound".repeat(12)), duration: 2 };
        App.Project.addLayer("amplitude", { data });
      }),
    bones: () => App.edit("bones", () => App.Skeleton!.create("front")),
    shape: () =>
      App.edit("shape", () => {
        const shape = App.Shape!.create();
        App.Shape!.addPath(shape, App.Masks!.G.ellipse(0, 0, 80, 50), { closed: true });
      }),
    switch: () => App.Switch!.fromSelection(),
    dance: () => {
      const bones = project.layers.find(({ type }) => type === "skeleton");
      const motion = randomItem(Object.keys(App.CharRig!.MOTIONS!));
      if (bones) App.CharRig!.applyMotion!(App.Skeleton!.proxyChar(bones), { motion, t0: randomTime(90) });
    },
    paint,
    copy: () => layer && App.LayerClip.copy([layer, other!]),
    open: () => Project.openComp(randomItem([...project.comps.keys()])),
    close: () => Project.closeComp(),
    enter: () => {
      const host = randomItem(project.layers.filter(Inplace.isHost));
      if (host) Inplace.enter(Inplace.dispComp().id, [...(Inplace.st?.chain ?? []), host.id]);
    },
    leave: () => Inplace.exit(),
    undo: () => History.undo(),
    redo: () => History.redo(),
  };
  const change = layer && randomBelow(3) ? randomItem(Object.keys(edits)) : randomItem(Object.keys(moves));
  if (change in moves) moves[change]!();
  else App.edit(change, edits[change]!);
  return change;
}

/** Parses a saved document and sorts its compositions. Their order in the file depends on which one is open. */
function comparable(text: string): object {
  const document = JSON.parse(text);
  document.comps.sort((a: { comp: { id: string } }, b: { comp: { id: string } }) =>
    a.comp.id < b.comp.id ? -1 : 1,
  );
  return document;
}

const state = async () => comparable(await driver.eval(savedText));
const steps = () => driver.eval(() => window.App.History.undoStack.map((step) => step.number!));

for (const seed of [1, 2, 3]) {
  test(`whatever is edited can be undone, redone, saved and loaded (${seed})`, async () => {
    await driver.eval(() => {
      window.App.Project.newProject();
      // Small bitmaps make the comparisons fast.
      window.App.Project.setComp({ width: 320, height: 180 });
    });
    const done: string[] = [];
    /** The document before and after each undo step, by the step's number. */
    const around = new Map<number, { before: object; after: object }>();
    for (let i = 0; i < 40; i++) {
      const before = await state();
      done.push(await driver.eval(randomEdit, seed * 1000 + i));
      await driver.check().catch((error) => {
        throw new Error(`${done.join(" ")}\n${error.message}`);
      });
      const top = (await steps()).at(-1);
      if (top && !around.has(top)) around.set(top, { before, after: await state() });
    }
    const all = await steps();
    expect(all.length, done.join(" ")).toBeGreaterThan(10);
    for (const step of all.toReversed()) {
      await driver.keys("Control+Z");
      expect(await state(), `undo ${step}: ${done.join(" ")}`).toEqual(around.get(step)!.before);
    }
    for (const step of all) {
      await driver.keys("Control+Y");
      expect(await state(), `redo ${step}: ${done.join(" ")}`).toEqual(around.get(step)!.after);
    }
  });
}
