/*
 * Tests how pictures are hung on a skeleton, posed, keyed and nested, with real mouse drags on its
 * joints and bones. The tests share one `app`, but each begins with a new project and builds its
 * own figure with `addLayers` and `create`. `joint` and `bone` turn the current pose into mouse
 * positions, and the drags start from those. `places` and `pins` record where the pictures are, so
 * comparing a record from before a step with one from after it tells what moved and what stayed.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 1000 });
});
afterAll(() => app.close());

// The tool is reset as well, because a test may end with another one active, as the first does
// with the brush.
beforeEach(async () => {
  await app.eval(() => window.App.Project.newProject());
  await app.keys("v");
});

const button = (name: string) => `.skel-hud .btn:text-is("${name}")`;
const seek = (t: number) => app.eval((time) => window.App.Engine.seek(time), t);

/** Returns the mouse position of a joint of the figure. */
const joint = async (name: string) => {
  // The pose is solved anew on every call, so a position fetched before a drag is out of date
  // after it.
  const [x, y] = await app.eval((wanted) => {
    const { Skeleton } = window.App;
    return Skeleton!.jointWorld(Skeleton!.solve(Skeleton!.activeSkel()!), wanted)!;
  }, name);
  return app.at(x, y);
};

/**
 * Two digits mean a tolerance of 0.005 pixels. This is for positions that are calculated again and
 * may differ by a rounding error.
 */
const near = ({ x, y }: { x: number; y: number }) => ({ x: expect.closeTo(x, 2), y: expect.closeTo(y, 2) });

/**
 * The middle of a bone is as far as possible from both joints, so a drag there takes the bone and
 * not a joint.
 */
const bone = async (from: string, to: string) => {
  const [a, b] = [await joint(from), await joint(to)];
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
};

/** Returns the transform matrix of each layer, except for skeletons. */
const places = () =>
  app.eval(() => {
    const { App } = window;
    const pictures = App.project.layers.filter(({ type }) => type !== "skeleton");
    // Values are rounded to hundredths. Adding 0 turns -0 into 0, which `toEqual` would otherwise
    // treat as different. The names become the keys of the result, so they must be unique within a
    // test.
    const place = pictures.map((layer) => [
      layer.name,
      App.Renderer.worldMatrix(layer, App.state.time).map((value) => Math.round(value * 100) / 100 + 0),
    ]);
    return Object.fromEntries(place) as Record<string, number[]>;
  });

/**
 * All layers are added in one edit. A solid gets its size as data, while a drawing gets a
 * rectangle in the middle of its 1920 by 1080 canvas, so that `pos` places the centre of both
 * kinds.
 */
const addLayers = (...layers: [name: string, type: string, x: number, y: number, w: number, h: number][]) =>
  app.eval((all) => {
    const { App } = window;
    App.edit("Dựng nhân vật", () => {
      for (const [name, type, x, y, w, h] of all) {
        const layer = App.Project.addLayer(type, { name, dur: 5 });
        Object.assign(layer, { name, pos: [x, y] });
        if (type === "solid") Object.assign(layer.data, { color: "#6d8ff0", w, h });
        else {
          const pen = layer.rt.canvas!.getContext("2d")!;
          pen.fillStyle = "#f09c6d";
          pen.fillRect(960 - w / 2, 540 - h / 2, w, h);
        }
      }
    });
    // The rectangles were painted straight onto the canvases, so the program has to be told that
    // these pixels changed.
    for (const { id, type } of App.project.layers) if (type === "drawing") App.emit("layer:pixels", { id });
    App.setSelection([]);
  }, layers);

/**
 * With `empty`, the skeleton starts without bones, and the test draws them one by one.
 */
const create = async (view: string, empty = false) => {
  await app.menu("Nhân vật", "Tạo bộ xương ảo...");
  await app.click(`.skel-views >> text=${view}`);
  if (empty) await app.click(".check-line input");
  await app.click('.dlg .btn:text-is("Tạo")');
};

test("a character is hung on a skeleton by its names, posed, keyed and drawn on", async () => {
  await addLayers(
    ["tay trái", "solid", 1010, 430, 50, 130],
    ["đầu", "solid", 950, 290, 130, 130],
    ["đùi phải", "solid", 930, 690, 50, 130],
  );
  const before = await places();
  await create("Góc 3/4");
  await app.click(button("Gắn theo tên"));
  await app.said("Đã gắn 3 mục theo tên: đùi phải → Đùi phải");
  // Attaching must not shift a picture, whatever the difference between its place and that of the
  // bone.
  expect(await places()).toEqual(before);

  await app.keys("Escape");
  const shoulder = await joint("shoulderL");
  await app.drag(await bone("shoulderL", "elbowL"), { dx: 60, dy: -20 });
  // A dragged bone turns about its upper joint, so the shoulder stays exactly where it was. The
  // head hangs on another bone and must not move either.
  expect(await joint("shoulderL")).toEqual(shoulder);
  const raised = await places();
  expect([raised["đầu"], (await app.steps()).at(-1)]).toEqual([before["đầu"], "Xoay xương: Cánh tay trái"]);
  expect(raised["tay trái"]).not.toEqual(before["tay trái"]);

  const hip = await joint("pelvis");
  await app.drag({ x: hip.x - 15, y: hip.y + 1 }, { dx: 50, dy: 0 });
  const moved = await places();
  // Entry 4 of a matrix is the horizontal position. A set of size 1 means that all pictures moved
  // by the same amount. It exceeds 50 because the mouse moved 50 screen pixels, and the 1920 wide
  // picture is shown smaller in a window of 1600.
  const by = Object.keys(moved).map((name) => Math.round(moved[name]![4]! - raised[name]![4]!));
  expect([new Set(by).size, by[0]! > 50]).toEqual([1, true]);

  await app.click(await bone("shoulderL", "elbowL"));
  await app.keys("Shift+K");
  await app.said("3 xương: Cánh tay trái, Cẳng tay trái, Bàn tay trái");
  await seek(1);
  // The arm already has a key at 0, so turning it at 1 second adds a second key without a further
  // command.
  await app.drag(await bone("shoulderL", "elbowL"), { dx: -60, dy: 40 });
  const angles = await app.eval(() => {
    const { App } = window;
    return [0, 0.5, 1].map((t) => App.Anim.value(App.Skeleton!.activeSkel()!, "bone:upperArmL", t) as number);
  });
  expect(angles[1]).toBeCloseTo((angles[0]! + angles[2]!) / 2, 6);
  // Without this, an arm that did not move would pass the check above, since the mean of two equal
  // angles is that same angle.
  expect(Math.abs(angles[2]! - angles[0]!)).toBeGreaterThan(20);

  await app.keys("b");
  const count = (await app.steps()).length;
  await app.drag(await app.at(1300, 300), { dx: 50, dy: 30 });
  const drawn = () =>
    app.eval(() => window.App.project.layers.find(({ type }) => type === "drawing")?.bone?.b);
  // The stroke lies far from the arm, so the new drawing is attached because the bone is selected,
  // not because it is near.
  expect(await drawn()).toBe("upperArmL");
  // Undoes until the old count is reached, so it does not matter how many steps the stroke
  // recorded.
  while ((await app.steps()).length > count) await app.keys("Control+z");
  expect([await drawn(), Object.keys(await places()).length]).toEqual([undefined, 3]);

  // Renders the same moment with the skeleton visible and hidden. Equal images show that it is an
  // aid for editing and does not get into the picture.
  const same = await app.eval(() => {
    const { App } = window;
    const shots = [true, false].map((visible) => {
      App.Skeleton!.activeSkel()!.visible = visible;
      const canvas = document.createElement("canvas");
      [canvas.width, canvas.height] = [1920, 1080];
      App.Renderer.render(canvas.getContext("2d")!, 1);
      return canvas.toDataURL();
    });
    App.project.layers.find(({ type }) => type === "skeleton")!.visible = true;
    return shots[0] === shots[1];
  });
  expect(same).toBe(true);
});

/** Returns the position of each pin of a layer, and the pin's distance from its position at rest. */
const pins = (name: string) =>
  app.eval((wanted) => {
    const { App } = window;
    const { time } = App.state;
    const layer = App.project.layers.find((one) => one.name === wanted)!;
    return layer.puppet!.pins.map((pin) => {
      // Both the pin and its rest position are in the layer's own coordinates, so `off` stays 0
      // when the layer moves as a whole and grows only when the picture bends. The position is
      // converted to the composition separately.
      const [x, y] = App.Puppet!.pinNow(layer, pin, time);
      const place = App.Renderer.toComp(layer, time, x, y);
      const off = Math.hypot(x - pin.rest[0], y - pin.rest[1]);
      return { x: Math.round(place.x), y: Math.round(place.y), off: Math.round(off) };
    });
  }, name);

/**
 * Keeps Control down across several clicks, so that they all add to one selection.
 */
const ctrl = async (work: () => Promise<void>) => {
  await app.page.keyboard.down("Control");
  await work();
  await app.page.keyboard.up("Control");
};

test("a picture bends along two bones, joints are edited under it, and the whole figure grows", async () => {
  await addLayers(["tay", "drawing", 1045, 440, 60, 260], ["chân", "solid", 1000, 760, 50, 130]);
  await create("Chính diện");
  await app.keys("Escape");
  await app.click(await bone("hipL", "kneeL"));
  await ctrl(async () => app.click('.tl-row.layer:has(.tl-name:text-is("chân")) .tl-name'));
  await app.said("Đã gắn “chân” vào Đùi trái");

  await app.click(await bone("shoulderL", "elbowL"));
  // The arm picture covers x 1015 to 1075 and y 310 to 570, so this point lies on it, 20 to the
  // right of its middle.
  const picture = await app.at(1065, 360);
  await ctrl(async () => {
    await app.click(await bone("elbowL", "wristL"));
    await app.click(picture);
  });
  await app.said("Đã gắn uốn “tay” vào Cánh tay trái + Cẳng tay trái");
  const rest = await pins("tay");
  // Two bones give three pins: shoulder, elbow and wrist. All are at rest, so attaching alone does
  // not bend the picture.
  expect(rest.map(({ off }) => off)).toEqual([0, 0, 0]);
  await app.click(await bone("elbowL", "wristL"));
  await app.drag(await bone("elbowL", "wristL"), { dx: 40, dy: -20 });
  const bent = await pins("tay");
  // The forearm turns about the elbow, so the first two pins stay and the wrist moves.
  expect([bent.slice(0, 2), bent[2]!.off > 20]).toEqual([rest.slice(0, 2), true]);

  await app.click('.tl-row.layer:has(.tl-name:text-is("tay")) .tl-name', { button: "right" });
  await app.page.locator(".menu-popup").getByText("Rigging & khẩu hình").hover();
  await app.click(".menu-popup >> text=⟂ Gắn kiểu Khớp cứng");
  const hard = () =>
    app.eval(() => window.App.project.layers.find(({ puppet }) => puppet)!.puppet!.hardJoint);
  // The stiff joint changes how the picture bends between the pins, not where the pins are.
  expect([await hard(), await pins("tay")]).toEqual([true, bent]);
  await app.keys("Escape", "Escape");

  await app.click(button("Chỉnh khớp"));
  const shown = await places();
  const [knee, hip] = [await joint("kneeL"), await joint("hipL")];
  await app.drag(knee, { dx: 10, dy: 25 });
  const lower = await joint("kneeL");
  expect([Math.round(lower.x - knee.x), Math.round(lower.y - knee.y)]).toEqual([10, 25]);
  // In this mode the knee moves under the pictures. The hip, the layers and the pins keep their
  // places, unlike when posing.
  expect([await joint("hipL"), await places(), await pins("tay")]).toEqual([hip, shown, bent]);

  const pelvis = await joint("pelvis");
  const corner = await app.eval(() => {
    const { App } = window;
    const stage = App.Viewer.overlay!.getBoundingClientRect();
    // The handles are measured from the corner of the overlay, so its position in the window is
    // added to get a mouse position.
    const { x, y } = App.Skeleton!.boxHandles(App.Skeleton!.activeSkel()!, App.Viewer)!.h[0]!;
    return { x: stage.x + x, y: stage.y + y };
  });
  // Half the way from the pelvis to the corner is added to that distance. A corner 200 pixels away
  // ends up 300 away, which makes the figure 1.5 times as large around a fixed pelvis.
  const half = { dx: (corner.x - pelvis.x) / 2, dy: (corner.y - pelvis.y) / 2 };
  await app.drag(corner, half);
  const grown = await places();
  expect(await joint("pelvis")).toEqual(near(pelvis));
  for (const name of ["tay", "chân"]) {
    // The length of the matrix's first column is the horizontal scale, and a rotation does not
    // change it.
    const size = ([a, b]: number[]) => Math.hypot(a!, b!);
    expect(size(grown[name]!) / size(shown[name]!)).toBeCloseTo(1.5, 1);
  }
  expect((await app.steps()).slice(-2)).toEqual(["Chỉnh khớp bộ xương", "Co giãn cả bộ xương"]);
});

test("a figure of hip and arms is drawn, moved by a motion's keys, and nested whole", async () => {
  await addLayers(["tay trái", "solid", 1100, 430, 130, 40], ["quần", "solid", 960, 640, 130, 90]);
  await create("Chính diện", true);
  const draw = async (name: string, from: [number, number], to: [number, number], next: string) => {
    await app.click(`.skel-bone:has-text("${name}")`);
    await app.drag(await app.at(...from), await app.at(...to));
    await app.said(`Đã vẽ ${name} — tiếp: ${next}`);
  };
  await draw("Hông", [960, 600], [960, 680], "Thân");
  await draw("Cánh tay trái", [1040, 430], [1170, 430], "Cẳng tay trái");
  // The forearm is next in line and needs no click in the list. The drag starts 5 to the right of
  // the elbow and 3 below it, and the check after it shows that the new bone joined the existing
  // elbow without moving it.
  await app.drag(await app.at(1175, 433), await app.at(1300, 430));
  expect(await joint("elbowL")).toEqual(near(await app.at(1170, 430)));
  await draw("Cánh tay phải", [880, 430], [750, 430], "Cẳng tay phải");
  await app.keys("Escape");
  await app.click(button("Gắn theo tên"));
  await app.said("Đã gắn 2 mục theo tên");

  const keyed = await app.eval(() => {
    const { App } = window;
    const s = App.Skeleton!.activeSkel()!;
    App.edit("Chuyển động", () => {
      // The parts stand in for the bones: keys set on them arrive in the skeleton's own tracks,
      // which the list below reads.
      const { parts } = App.Skeleton!.proxyChar(s);
      for (const [t, turn, bob] of [
        [0, -25, 0],
        [0.5, 25, -30],
        [1, -25, 0],
      ] as const) {
        for (const part of Object.values(parts)) App.Anim.setKey(part as never, "rotation", t, turn);
        const [x, y] = s.pos;
        App.Anim.setKey(parts["hong"] as never, "pos", t, [x, y + bob]);
        App.Anim.setKey(parts["tay_tren_L"] as never, "pos", t, [0, bob]);
      }
      App.emit("project:changed", { structure: true });
    });
    // Tracks without keys are left out. The right forearm was not drawn and has no track, and the
    // position keys of the upper arm leave none either, so `pos` comes from the hip alone.
    return Object.entries(s.keys).flatMap(([prop, keys]) => (keys.length ? prop : []));
  });
  expect(keyed.sort()).toEqual(["bone:hips", "bone:lowerArmL", "bone:upperArmL", "bone:upperArmR", "pos"]);
  const before = await places();
  await seek(0.5);
  const swung = await places();
  expect(swung).not.toEqual(before);

  await app.click('.tl-row.layer:has(.tl-name:text-is("tay trái")) .tl-name');
  await app.keys("Control+Shift+C");
  await app.page.keyboard.press("Enter");
  // One selected picture is enough to take the skeleton and the other picture along, so a single
  // composition remains. The check is repeated until the nesting is finished.
  await expect
    .poll(() => app.eval(() => window.App.project.layers.map(({ type }) => type)))
    .toEqual(["comp"]);
  await app.eval(() => {
    const { App } = window;
    App.Project.openComp(App.project.layers[0]!.data.compId!);
  });
  await seek(0.5);
  // At the same time inside the nested composition, every picture must stand as before, so the
  // keys and attachments came along. The last drag shows that the skeleton can still be posed
  // there.
  expect(await places()).toEqual(swung);
  await app.drag(await bone("shoulderL", "elbowL"), { dx: 0, dy: 40 });
  expect((await places())["tay trái"]).not.toEqual(swung["tay trái"]);
});
