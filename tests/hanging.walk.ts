/*
 * Checks that edits which regroup a project, such as attaching, nesting, cutting or rigging
 * layers, leave the picture as it was. `differences` renders hand-written scenes before and after
 * an edit, while `moved` builds random scenes and compares the coordinates of their layers. Both
 * run inside the page, where they can't use this module's variables, so `prepareScenes` has to put
 * its helpers on `window` first. The tests share one page, and each scene starts with a new
 * project.
 */
import { afterAll, expect, test } from "vitest";
import { Driver } from "./driver";
import { prepareScenes } from "./hanging-pictures";

const driver = await Driver.open();
afterAll(() => driver.close());
await driver.eval(prepareScenes);

/**
 * Runs in the page. Makes many edits that must not change how any frame looks, such as moving layers into a nested
 * composition. Returns the edits that did change a frame, with the times of the changed frames. The type `Scenes`
 * explains the helper functions.
 */
function differences(): Record<string, number[]> {
  const { App, scenes } = window;
  const { add, key, hangOnBone, follow, gather, carryOff, changed } = scenes;
  const { PixelSel, Parenting, Project, Skeleton, Shape } = App;
  const seek = (t: number) => void (App.state.time = t);
  const open = (id = App.project.rootId) => Project.openComp(id);
  const [LEFT, RIGHT] = [
    [60, 60],
    [250, 110],
  ];
  // Pairs of time and value for `key`, which makes them linear: the value is 30 at 1 s and 5 at 3
  // s.
  const swing = [
    [0, 0],
    [2, 60],
    [4, -50],
  ] as const;

  const painted = () => {
    const drawing = add("drawing");
    const pen = drawing.rt.canvas!.getContext("2d")!;
    pen.fillStyle = "#ff00cc";
    pen.fillRect(100, 50, 80, 40);
    App.Draw.pixelsChanged(drawing);
    return drawing;
  };
  // Returns an edit that selects the left part of a drawing and runs a command on it. In the mask,
  // `i % w` is the column, so columns 0 to 139 are selected. The rectangle from `painted` spans
  // columns 100 to 179, so the border of the selection runs through its middle.
  const halfOf = (drawing: ReturnType<typeof add>, command: string) => () => {
    App.setSelection([drawing.id]);
    PixelSel!.selectAll(drawing);
    const { w, h } = PixelSel!.get()!;
    PixelSel!.setMask(
      drawing,
      Uint8Array.from({ length: w * h }, (_, i) => (i % w < 140 ? 255 : 0)),
    );
    App.runCommand(command);
  };
  const carAndDriver = () => {
    const car = add("solid", { name: "Xe", pos: [100, 100] });
    const driver = add("solid", { name: "Người", pos: [100, 80], data: { w: 14, h: 40, color: "#00ff00" } });
    Parenting!.set(driver.id, car.id);
    return { car, driver };
  };
  const hat = () => {
    const head = add("solid", { pos: [150, 75] });
    const worn = add("solid", { pos: [150, 55], data: { w: 60, h: 12, color: "#00ffff" } });
    Parenting!.set(worn.id, head.id);
    return { head, worn };
  };
  /** Adds a figure in a nested composition. Its hands reach beyond the frame of that composition. */
  const figure = (onBones: boolean) => {
    const parts = {
      Hông: [0, 22],
      Thân: [0, 0],
      Đầu: [0, -33],
      "Tay trên trái": [30, -8],
      "Tay dưới trái": [60, -8],
    };
    const layers = Object.entries(parts).map(([name, [x, y]]) =>
      add("solid", { name, pos: [160 + x!, 90 + y!], data: { w: 32, h: 20, color: "#ffcc00" } }),
    );
    const host = gather(...layers);
    // From here on `App.project.layers` lists the parts inside the nested composition, which the
    // cases edit while it is open.
    open(host.data.compId);
    App.edit("Khung", () => {
      Object.assign(App.project.comp, { width: 80, height: 100 });
      // Shrinking the frame from 320 by 180 to 80 by 100 moves its centre from (160, 90) to (40,
      // 50), so the parts move by the same (-120, -40). The outer hand ends up at x = 160 + 60 -
      // 120 = 100, beyond the width of 80.
      for (const layer of App.project.layers) layer.pos = [layer.pos[0] - 120, layer.pos[1] - 40];
    });
    if (onBones) {
      Skeleton!.create("front");
      Skeleton!.autoAttachByName();
    } else App.CharRig!.rig();
    // The layers are looked up when the returned function is called, so they are those of the
    // composition that is open then.
    return (...names: string[]) => App.project.layers.filter(({ name }) => names.includes(name));
  };
  const shapeFigure = () => {
    const layer = add("shape", { pos: [160, 90] });
    App.edit("Hình", () => {
      for (const [i, name] of ["Đầu", "Thân", "Tay trái"].entries()) {
        const group = Shape!.addGroup(layer, { name });
        // The first two squares lie above each other at x = -12, with tops at y = -40 and -14. The
        // third has its corner at (8, 12).
        const [x, y] = [-12 + 20 * (i === 2 ? 1 : 0), -40 + 26 * i];
        // Each corner takes six numbers, and the first two are its position. The head runs from
        // (-12, -40) to (8, -20).
        const box = [
          x,
          y,
          0,
          0,
          0,
          0,
          x + 20,
          y,
          0,
          0,
          0,
          0,
          x + 20,
          y + 20,
          0,
          0,
          0,
          0,
          x,
          y + 20,
          0,
          0,
          0,
          0,
        ];
        Shape!.addPath(layer, box, { group });
      }
      Object.assign(Shape!.ensure(layer).fill, { on: true, color: "#ff5544" });
    });
    // The two movements overlap from 1 s to 3 s. At 2 s, one of the times at which the cases edit,
    // the layer is both on its way and turned by 30 degrees.
    key(layer, "pos", [
      [0, LEFT],
      [3, RIGHT],
    ]);
    key(layer, "rotation", [
      [1, 0],
      [4, 90],
    ]);
    return layer;
  };
  // Scenes with a layer that hangs on something moving. Each returns the hanging layer, not its
  // carrier, so that a case can cut it away from what moves it.
  const carried: Record<string, () => ReturnType<typeof add>> = {
    "a turning parent": () => {
      const child = add("solid", { pos: [200, 60], rotation: 20 });
      const parent = add("null", { pos: [150, 90], rotation: 40, scale: [70, 70] });
      Parenting!.set(child.id, parent.id);
      key(parent, "rotation", swing);
      return child;
    },
    "a bone": () => {
      const head = add("solid", { pos: [150, 75] });
      key(hangOnBone(head, "head"), "bone:head", swing);
      return head;
    },
    "a path": () => {
      const layer = add("solid", { pos: [150, 75] });
      follow(layer);
      return layer;
    },
  };

  // Each entry builds a scene and returns the edit under test. `changed` renders between these two
  // steps, so preparations belong in the outer function: a change made there would not be noticed.
  const cases: Record<string, () => () => unknown> = {};
  for (const command of ["sel.cutToLayer", "sel.copyToLayer"]) {
    cases[`${command} on a bone`] = () => {
      const drawing = painted();
      key(hangOnBone(drawing, "upperArmL"), "bone:upperArmL", swing);
      return halfOf(drawing, command);
    };
    cases[`${command} on a path`] = () => {
      const drawing = painted();
      follow(drawing);
      return halfOf(drawing, command);
    };
  }
  cases["cutting pixels out of a drawing that has a matte"] = () => {
    const drawing = painted();
    App.Matte!.set([drawing], add("solid", { pos: [130, 60] }), { mode: "alpha" });
    return halfOf(drawing, "sel.cutToLayer");
  };
  cases["pre-composing who follows a path, with a child"] = () => {
    const { car, driver } = carAndDriver();
    follow(car);
    return () => gather(driver, car);
  };
  for (const isMatte of [false, true])
    cases[`pre-composing graded layers, ${isMatte ? "one cut out by the other" : "parent and child"}`] =
      () => {
        const { car, driver } = carAndDriver();
        if (isMatte) {
          // `carAndDriver` has attached the two. Here the matte has to be their sole connection.
          Parenting!.set(driver.id, null);
          App.Matte!.set([driver], car, { mode: "alpha" });
        }
        key(car, "pos", [
          [0, LEFT],
          [3, RIGHT],
        ]);
        // The ground is graded too but stays outside when the other two are gathered. The
        // adjustment layer then has targets both inside and outside the nested composition.
        const ground = add("solid", { pos: [160, 170], data: { w: 320, h: 15, color: "#555555" } });
        const grade = add("adjustment", { colorOn: true, hue: 90 } as object);
        App.AdjLayer!.setMode(grade, "sel");
        for (const layer of [car, ground]) App.AdjLayer!.setTarget(grade, layer.id, true);
        return () => gather(driver, car);
      };
  for (const onBones of [false, true])
    for (const names of [["Đầu"], ["Tay trên trái", "Tay dưới trái"], ["Hông", "Thân"]])
      cases[`pre-composing ${names.join(", ")} of a figure ${onBones ? "on bones" : "without bones"}`] =
        () => {
          const parts = figure(onBones);
          return () => gather(...parts(...names));
        };
  cases["pre-composing a hat on a head that a bone moves"] = () => {
    const { head, worn } = hat();
    key(hangOnBone(head, "head"), "bone:head", swing);
    return () => gather(worn);
  };
  cases["rigging a figure whose head moves after its hat"] = () => {
    const parts = { Hông: 130, Thân: 100, Đầu: 70, Mũ: 55 };
    // Relies on the order of `parts`: the third is the head and the fourth its hat.
    const [, , head, worn] = Object.entries(parts).map(([name, y]) =>
      add("solid", { name, pos: [160, y], data: { w: 50, h: 28, color: "#ffcc00" } }),
    );
    key(worn!, "pos", [
      [0, [160, 55]],
      [1, [160, 40]],
    ]);
    // The hat comes to rest at 1 s, and the head moves 60 pixels to the right from 2 s to 3 s.
    // Once attached, the hat would be carried along, so rigging has to make up for this movement.
    key(head!, "pos", [
      [2, [160, 70]],
      [3, [220, 70]],
    ]);
    return () => {
      App.CharRig!.rig();
      // Without this check, rigging that attaches nothing would pass, because the picture would
      // not change either.
      if (worn!.parent !== head!.id) throw new Error("not attached");
    };
  };
  // An edit may depend on the current time, so these cases run at the start of the movement and in
  // the middle of it.
  for (const t of [0, 2]) {
    cases[`a moving figure of one shape layer gets bones at ${t}`] = () => {
      shapeFigure();
      return () => {
        seek(t);
        Skeleton!.create("front");
        // One binding for each of the three groups of `shapeFigure`. Fewer would make the
        // comparison meaningless.
        if (Skeleton!.autoAttachByName() !== 3) throw new Error("not bound");
      };
    };
    cases[`and leaves them at ${t}`] = () => {
      const layer = shapeFigure();
      Skeleton!.create("front");
      Skeleton!.autoAttachByName();
      return () => {
        seek(t);
        App.edit("Gỡ", () => {
          for (const { id } of Shape!.groupList(layer)) Skeleton!.detachGroup(layer, id);
        });
      };
    };
    cases[`moving the anchor of a moving layer at ${t}`] = () => {
      // The layer is turned, so a new anchor keeps it in place only if its position shifts along
      // the turned axes, at both keyframes.
      const layer = add("solid", { anchor: [20, 5], rotation: 30 });
      key(layer, "pos", [
        [0, LEFT],
        [3, RIGHT],
      ]);
      return () => {
        seek(t);
        App.setSelection([layer.id]);
        App.runCommand("layer.anchorCenter");
      };
    };
    for (const [what, make] of Object.entries(carried))
      cases[`cutting a layer on ${what} at ${t} and pasting it elsewhere`] = () => {
        const layer = make();
        return () => {
          seek(t);
          carryOff(layer);
        };
      };
  }
  // This would close a circle, since the head already hangs on a bone of the same skeleton.
  // Whatever becomes of the request, the picture must stay.
  cases["hanging a skeleton on what hangs on it"] = () => {
    const head = add("solid", { pos: [150, 75] });
    const skeleton = hangOnBone(head, "head");
    return () => Parenting!.set(skeleton.id, head.id);
  };
  cases["hanging a later layer, with a visible one attached, on a moving layer"] = () => {
    // The carrier starts at 3 s, when the parent has reached `RIGHT`, but the layer attached to it
    // is visible until 1.7 s, while the parent still rests at `LEFT`. Making up for the parent's
    // place at 3 s would shift the visible layer.
    const carrier = add("null", { start: 3, dur: 1 });
    const seen = add("solid", { pos: [150, 75], dur: 1.7 });
    Parenting!.set(seen.id, carrier.id);
    const parent = add("null");
    key(parent, "pos", [
      [2, LEFT],
      [3, RIGHT],
    ]);
    return () => Parenting!.set(carrier.id, parent.id);
  };
  cases["hanging a piece of a clip on another piece"] = () => {
    const layer = add("solid", { pos: [150, 75] });
    key(layer, "pos", [
      [0, LEFT],
      [3, RIGHT],
    ]);
    // The second piece starts at 2 s, where the first one ends, so the first hangs on a layer that
    // is not active while it is visible itself.
    const later = App.edit("Cắt", () => Project.split(layer, 2, { newRow: true })!);
    return () => Parenting!.set(layer.id, later.id);
  };
  cases["binding who follows a path to a bone"] = () => {
    const layer = carried["a path"]!();
    return () => {
      seek(2);
      hangOnBone(layer, "upperArmL");
    };
  };

  const found = Object.entries(cases).map(([name, make]) => [name, changed(make)] as const);
  // Cases without changed frames are dropped, so an empty object means success, and a failure
  // shows the name of the case and the times.
  return Object.fromEntries(found.filter(([, times]) => times.length));
}

test("layers go on hanging where they hung, or look as if they did", async () => {
  expect(await driver.eval(differences)).toEqual({});
});

/**
 * Runs in the page. For each seed, it attaches layers at random to each other, to bones and to paths, and makes one
 * random edit. Returns the edits that moved a layer by more than a pixel at any time.
 */
function moved([from, to]: readonly [number, number]): string[] {
  const { App, scenes } = window;
  const { add, key, hangOnBone, follow, gather, carryOff } = scenes;
  const { Project, Renderer, Parenting } = App;
  const { mulMat } = Renderer;
  const TIMES = [0, 0.52, 1.2, 1.96, 2.48, 3.4, 3.96];
  const NAMES = ["a", "b", "c", "d", "e"];
  const MAX_DISTANCE_PX = 1;

  /**
   * Returns the positions of the test's layers (`NAMES`) at a time, in coordinates of the main composition. Layers
   * inside nested compositions are included.
   */
  const placesAt = (t: number): Map<string, number[]> => {
    const places = new Map<string, number[]>();
    const collectPlaces = (compId: string, outer: readonly number[], time: number): void => {
      const cur = Project.getCompData(compId)!;
      Renderer.within({ cur: compId === App.project.openId ? null : cur }, () => {
        for (const layer of cur.layers) {
          // Inactive layers get no entry. If a layer had one before the edit and has none
          // afterwards, this counts as an infinite distance.
          if (!Renderer.isActive(layer, time)) continue;
          const world = mulMat(outer as never, Renderer.worldMatrix(layer, time));
          const { width, height } = cur.comp;
          if (layer.type === "comp") {
            // Layers are placed from the top left corner of their composition, but the matrix of
            // the layer that shows it starts at the centre. For 320 by 180, the shift is (-160,
            // -90). The size is that of the containing composition, so both must be equally large.
            const corner = mulMat(world, [1, 0, 0, 1, -width / 2, -height / 2]);
            // Converts to the time inside the nested composition: with a start of 0.5 and an
            // offset of 1, time 2 becomes 2.5.
            collectPlaces(layer.data.compId!, corner, time - layer.start + layer.srcOffset);
          } else if (NAMES.includes(layer.name)) {
            // Follows two points of the layer, 25 units left and right of its origin, so that
            // rotation and horizontal scale count as well as position. A layer at (100, 60)
            // without either gives [75, 60, 125, 60].
            const ends = [-25, 25].flatMap((x) => [world[0] * x + world[4], world[1] * x + world[5]]);
            places.set(layer.name, ends);
          }
        }
      });
    };
    collectPlaces(App.project.rootId, [1, 0, 0, 1, 0, 0], t);
    return places;
  };
  const placesAtAllTimes = () => TIMES.map(placesAt);

  const found: string[] = [];
  for (let seed = from; seed < to; seed++) {
    // Repeatable random numbers: the same seed gives the same project and edit. Every call of
    // `below` advances `n`, so adding or moving a call changes what the seeds stand for. The added
    // constant keeps seed 0 from staying at 0.
    let n = seed * 7919;
    const below = (limit: number) => {
      n = (Math.imul(n ^ (n >>> 15), 0x2c1b3c6d) + 0x9e3779b9) >>> 0;
      // Uses the upper 28 bits as a fraction below 1, so the result is a whole number from 0 to
      // `limit - 1`.
      return Math.floor(((n >>> 4) / 2 ** 28) * limit);
    };
    Project.newProject();
    Project.setComp({ width: 320, height: 180, duration: 4, fps: 25, autoFit: false });
    App.state.time = 0;
    const layers = NAMES.map((name) => {
      const size = 50 + below(100);
      const look = { rotation: below(90), scale: [size, size] as [number, number] };
      const layer = add("solid", { name, pos: [40 + below(240), 30 + below(120)], ...look });
      const way = [0, 1 + below(3), 4].map((t) => [t, [below(320), below(180)]] as [number, number[]]);
      if (!below(3)) key(layer, "pos", way);
      return layer;
    });
    const some = () => layers[below(layers.length)]!;
    const done: string[] = [];
    for (let i = 0; i < 4; i++) {
      const [one, other] = [some(), some()];
      const kind = below(4);
      App.state.time = below(100) / 25;
      // A layer on a path gets no bone or second path. It falls through to the last branch and
      // gets a parent instead, unless both picks are the same layer.
      if (kind === 0 && !one.motion)
        key(hangOnBone(one, ["head", "upperArmL"][below(2)]!), "bone:head", [
          [0, 0],
          [3, 70],
        ]);
      else if (kind === 1 && !one.motion) follow(one);
      else if (one !== other) Parenting!.set(one.id, other.id);
      done.push(`${kind}:${one.name}${other.name}`);
    }
    App.state.time = below(100) / 25;
    const chosen = layers.filter(() => below(2));
    // If no layer was chosen, the first of the project is used. Otherwise `first` is also in
    // `chosen`, so `gather` and `carryOff` receive it twice.
    const [first = layers[0]!] = chosen;
    // The edits draw their random numbers when they run, so just the picked one advances the
    // generator.
    const edits: Record<string, () => unknown> = {
      gather: () => gather(first, ...chosen),
      carryOff: () => carryOff(first, ...chosen),
      split: () => App.edit("Cắt", () => Project.split(first, 1 + below(50) / 25)),
      anchor: () => App.edit("Neo", () => App.PanBehind.setAnchor(first, [below(50), 9], App.state.time)),
    };
    const edit = Object.keys(edits)[below(4)]!;
    // The edit `carryOff` cuts layers and pastes them into another composition. Layers that stay behind may lose
    // their parent and stop moving with it, so only the cut layers are compared.
    const comparedNames = new Set(edit === "carryOff" ? [first, ...chosen].map(({ name }) => name) : NAMES);
    const before = placesAtAllTimes();
    edits[edit]!();
    const after = placesAtAllTimes();
    const distances = before.flatMap((places, i) =>
      [...places].map(([name, ends]) => {
        if (!comparedNames.has(name)) return 0;
        const now = after[i]!.get(name) ?? [];
        return Math.max(...ends.map((value, k) => Math.abs(value - (now[k] ?? Infinity))));
      }),
    );
    if (Math.max(...distances) > MAX_DISTANCE_PX)
      found.push(`${seed} ${edit} ${chosen.map(({ name }) => name)} (${done}): ${distances.map(Math.round)}`);
  }
  return found;
}

// Each seed stands for one random project with one random edit. The seeds are split into several tests, because the
// time limit applies to each test.
test.each([0, 50, 100, 150])(
  "random edits from number %i on move no layer that is attached to a layer, a bone or a path",
  async (firstSeed) => {
    // The end is exclusive: 50 stands for seeds 50 to 99. A reported edit begins with its seed,
    // which can be run alone as `[seed, seed + 1]`.
    expect(await driver.eval(moved, [firstSeed, firstSeed + 50])).toEqual([]);
  },
);
