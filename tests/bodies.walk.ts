/*
 * Checks that the limbs of a rigged figure stay joined while it moves. The figure comes from a
 * layered document, from separate pictures, or from a half figure whose limbs are copied and
 * mirrored. Each test rigs it and calls `animate`, which notes the joints in the drawn pose,
 * applies three motions and measures the joints again. The tests share one editor and must run in
 * order, because the last compares its positions with those of the first.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BODY, HALF_BODY, JOINTS, layeredDocument, pngFile } from "./bodies";
import { Driver } from "./driver";

let app: Driver;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "kivrel-"));
  await writeFile(join(folder, "Bé Na.psd"), layeredDocument(BODY));
  await writeFile(join(folder, "Nửa người.psd"), layeredDocument(HALF_BODY));
  for (const part of BODY) await writeFile(join(folder, `${part[0]}.png`), pngFile(part));
  app = await Driver.open({ width: 1440, height: 900, roundTrip: false });
  await app.eval(() => window.App.UI.activatePanel("charlib"));
});
afterAll(async () => {
  await app?.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const row = (name: string) => `.tl-row.layer .tl-name:text-is("${name}")`;

async function openDocument(name: string): Promise<void> {
  await app.drop("[data-panel=viewer]", join(folder, name));
  // The dialog must be open before Enter is pressed, because the key is meant to confirm it.
  await app.page.locator(".dlg", { hasText: "Cách nhập" }).waitFor();
  await app.keys("Enter");
}

/** Stores the position of each joint in the two layers that meet there, while the figure still has its drawn pose. */
const noteJoints = () =>
  app.eval((joints) => {
    const { App } = window;
    const [figure] = App.Project.allComps().filter(({ layers }) => layers.some(({ rig }) => rig?.root));
    const notes = App.Project.withComp(figure!.id, () =>
      joints.flatMap(([name, [x, y]]) => {
        const child = App.project.layers.find((layer) => layer.name.startsWith(name))!;
        // The same point of the picture is stored in the coordinates of the limb and of its parent
        // layer. As long as the joint holds, both lead back to one place in the composition,
        // however the layers move.
        const places = [child.id, child.parent!].map((id) => {
          const point = App.Renderer.toLocal(App.getLayer(id)!, 0, x, y);
          return { id, ...point };
        });
        return [{ name, places }];
      }),
    );
    // The notes are kept on `window`, because `joints` reads them in a later call that runs in the
    // page.
    Object.assign(window, { figure: figure!.id, notes });
  }, JOINTS);

interface Moment {
  frame: number;
  name: string;
  /**
   * Position of the joint on the parent layer, in composition pixels, and its distance from the same joint on the
   * child layer.
   */
  x: number;
  y: number;
  gap: number;
}

/** Returns the positions of all joints at every fourth frame. */
const joints = () =>
  app.eval(() => {
    const { App, figure, notes } = window as unknown as Window & {
      figure: string;
      notes: { name: string; places: { id: string; x: number; y: number }[] }[];
    };
    return App.Project.withComp(figure, (): Moment[] => {
      const { duration, fps } = App.project.comp;
      // For example, 10 seconds at 30 frames per second give 75 entries, from frame 0 to frame
      // 296.
      const frames = Array.from({ length: Math.floor((duration * fps) / 4) }, (_, i) => i * 4);
      return frames.flatMap((frame) =>
        notes.map(({ name, places }) => {
          // The order is that of `places` in `noteJoints`: first the limb itself, then the parent
          // that carries it.
          const [own, carrier] = places.map(({ id, x, y }) =>
            App.Renderer.toComp(App.getLayer(id)!, frame / fps, x, y),
          );
          return { frame, name, ...carrier!, gap: Math.hypot(own!.x - carrier!.x, own!.y - carrier!.y) };
        }),
      );
    });
  });

/**
 * Makes the figure wave, run and bow, one after the other. Returns the positions of the figure's joints at every
 * fourth frame. `screenshotName` becomes a part of the screenshots' file names.
 */
async function animate(screenshotName: string): Promise<Moment[]> {
  await noteJoints();
  await app.page.locator(".cm-foot").getByTitle("Số lần lặp").fill("3");
  // Tab leaves the field, so that the browser reports the new number as changed.
  await app.keys("Tab");
  for (const [motion, begins] of [
    ["Vẫy tay", 0],
    ["Chạy", 4],
    ["Cúi chào", 6],
  ] as const) {
    await app.eval((t) => window.App.Engine.seek(t), begins);
    await app.click(`.cm-chips .btn:text-is("${motion}")`);
    await app.said(`Đã áp “${motion}”`);
  }
  // One moment from each motion: they begin at 0, 4 and 6 seconds.
  for (const t of [1, 4.5, 7]) {
    await app.eval((time) => window.App.Engine.seek(time), t);
    await app.screenshot(`bodies-${screenshotName}-${t}`);
  }
  return joints();
}

/**
 * A joint counts as torn if its two sides are more than 3 pixels of the composition apart.
 */
const torn = (moments: readonly Moment[]) => moments.filter(({ gap }) => gap > 3);

/**
 * Joint positions of the complete figure, set by the first test. The last test needs them as its
 * reference, so it can't run alone.
 */
let whole: Moment[];

test("a figure from a document with full sheets", async () => {
  await openDocument("Bé Na.psd");
  await app.said(/^Đã rig 16\/18 bộ phận \(Người thật\)/);
  whole = await animate("psd");
  expect(torn(whole)).toEqual([]);
});

test("a figure of picture files", async () => {
  // `noteJoints` takes the first composition with a rig root, so a figure from an earlier test
  // must not be in the project.
  await app.eval(() => window.App.Project.newProject());
  await app.drop("[data-panel=viewer]", ...BODY.map(([name]) => join(folder, `${name}.png`)));
  // `BODY` has 16 parts: six limbs on each side and four parts of the trunk. The files are
  // imported after the drop returns, hence the polling.
  await expect.poll(() => app.eval(() => window.App.project.layers.length)).toBe(16);
  // Files that are imported together are placed one after the other. The figure needs all of them at the same time.
  await app.eval(() => {
    const { App } = window;
    App.edit("Cùng lúc", () => {
      for (const layer of App.project.layers) layer.start = 0;
    });
  });
  await app.menu("Nhân vật", "Tự động rig nhân vật...");
  await app.click(".dlg .btn.primary");
  await app.said(/^Đã rig 16\/18 bộ phận/);
  expect(torn(await animate("png"))).toEqual([]);
});

test("a figure of which one half was drawn and mirrored", async () => {
  await app.eval(() => window.App.Project.newProject());
  await app.drop("[data-panel=viewer]", join(folder, "Nửa người.psd"));
  await app.click("#psd-autorig");
  await app.keys("Enter");
  await app.page.locator(row("Nửa người")).waitFor();
  // The point lies on the trunk, which is painted around x = 450 from y = 365 to 555. The steps
  // below need the layers of the parts, not the single layer of the figure.
  await app.doubleClick(await app.at(450, 500));
  await app.eval(() => {
    const { App } = window;
    App.setSelection(App.project.layers.filter(({ name }) => name.endsWith("phải")).map(({ id }) => id));
  });
  await app.keys("Control+D", "Alt+Shift+H");
  await app.eval(() => {
    const { App } = window;
    App.edit("Đổi tên", () => {
      // Whatever follows "phải" in a copy's name is dropped too, so "Cánh tay phải" with any
      // suffix becomes "Cánh tay trái". `noteJoints` looks for the layers by these names.
      for (const layer of App.getSelectedLayers()) layer.name = layer.name.replace(/phải.*/, "trái");
    });
  });
  await app.keys("F2");
  await app.menu("Nhân vật", "Tự động rig nhân vật...");
  await app.click(".dlg .btn.primary");
  // The ten parts of the half figure and six mirrored limbs make 16 again.
  await app.said(/^Đã rig 16\/18 bộ phận/);
  const mirrored = await animate("mirrored");
  expect(torn(mirrored)).toEqual([]);
  // Both lists hold the same joints in the same order for each frame, so equal indexes belong
  // together. Small gaps alone wouldn't show a limb that moves the wrong way with its parent.
  const strayed = mirrored.filter(({ x, y }, i) => Math.hypot(x - whole[i]!.x, y - whole[i]!.y) > 3);
  expect(strayed).toEqual([]);
});
