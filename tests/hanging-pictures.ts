import type { Layer } from "../web/core/records";

/**
 * Code that runs in the page of `hanging.walk.ts`. It builds scenes and checks edits that must not change the film.
 */

type Fields = Partial<Omit<Layer, "data">> & { data?: object };

export interface Scenes {
  /** Returns the times at which the edit has changed the film. An empty list means that nothing changed. */
  changed(make: () => () => unknown): number[];
  add(type: string, fields?: Fields): Layer;
  key(layer: Layer, prop: string, values: readonly (readonly [t: number, value: number | number[]])[]): void;
  hangOnBone(layer: Layer, bone: string): Layer;
  follow(layer: Layer): Layer;
  /** Pre-composes layers of the open composition. */
  gather(...layers: Layer[]): Layer;
  /** Moves the layers to a composition of their own by cutting and pasting them. */
  carryOff(...layers: Layer[]): void;
}

declare global {
  interface Window {
    scenes: Scenes;
  }
}

export function prepareScenes(): void {
  const { App } = window;
  const { Project, Renderer, Anim } = App;
  const [WIDTH, HEIGHT, SECONDS] = [320, 180, 4];
  const TIMES = [0, 0.8, 1.6, 2, 2.4, 3.2, 3.92];
  const BLOCK = 4;
  /** Smallest colour difference that counts. Smaller ones come from edges that lie at another fraction of a pixel. */
  const MIN_COLOUR_DIFFERENCE = 40;
  const MIN_CHANGED_VALUES = 5;

  const canvas = new OffscreenCanvas(WIDTH, HEIGHT);
  const ctx = canvas.getContext("2d", { willReadFrequently: true }) as never as CanvasRenderingContext2D;

  /** Returns the mean colours of small blocks of the frame. */
  const frame = (t: number): Float32Array => {
    const { comp, layers } = Project.getCompData(App.project.rootId)!;
    Renderer.renderComp(ctx, comp, layers, t);
    const { data } = ctx.getImageData(0, 0, WIDTH, HEIGHT);
    const means = new Float32Array((WIDTH / BLOCK) * (HEIGHT / BLOCK) * 3);
    for (let i = 0; i < data.length; i += 4) {
      const [x, y] = [(i / 4) % WIDTH, Math.floor(i / 4 / WIDTH)];
      const block = Math.floor(y / BLOCK) * (WIDTH / BLOCK) + Math.floor(x / BLOCK);
      for (let k = 0; k < 3; k++) means[3 * block + k]! += data[i + k]! / BLOCK ** 2;
    }
    return means;
  };
  const film = () => {
    const { openId, rootId } = App.project;
    Project._activate(rootId);
    const frames = TIMES.map(frame);
    Project._activate(openId);
    return frames;
  };

  const add: Scenes["add"] = (type, { data, ...fields } = {}) =>
    App.edit("Thêm", () => {
      const layer = Project.addLayer(type, { select: false, start: 0, index: 0 });
      Object.assign(layer.data, type === "solid" && { w: 50, h: 24, color: "#ffbb99" }, data);
      return Object.assign(layer, { start: 0, dur: SECONDS }, fields);
    });

  const pasteElsewhere = (): void => {
    const compId = Project.createComp({ name: "Khác" });
    const home = App.project.openId;
    Project.openComp(compId);
    App.runCommand("layer.pasteOriginal");
    Project.openComp(home);
    add("comp", { data: { compId } });
  };

  window.scenes = {
    changed(make) {
      Project.newProject();
      Project.setComp({ width: WIDTH, height: HEIGHT, duration: SECONDS, fps: 25, autoFit: false });
      App.state.time = 0;
      const edit = make();
      const before = film();
      edit();
      const after = film();
      return TIMES.filter((_, i) => {
        const away = after[i]!.filter((value, k) => Math.abs(value - before[i]![k]!) > MIN_COLOUR_DIFFERENCE);
        return away.length >= MIN_CHANGED_VALUES;
      });
    },
    add,
    key(layer, prop, values) {
      App.edit("Keyframe", () => {
        for (const [t, value] of values) Anim.setInterp(Anim.setKey(layer, prop, t, value), "linear");
      });
    },
    hangOnBone(layer, bone) {
      const known = App.project.layers.find(({ type }) => type === "skeleton");
      const skeleton = known ?? App.Skeleton!.create("front");
      App.edit("Gắn", () => App.Skeleton!.attachRigid(layer, skeleton, bone));
      return skeleton;
    },
    follow(layer) {
      const way = add("shape", { visible: false });
      const path = [-90, -30, 0, 0, 30, -20, 60, 30, -30, 20, 30, 20, 100, -30, -30, -20, 0, 0];
      App.edit("Đường", () => App.Shape!.addPath(way, path, { closed: false }));
      App.Motion!.attach([layer], App.Motion!.sources(layer).find(({ layerId }) => layerId === way.id)!);
      return way;
    },
    gather: (...layers) => App.edit("Gộp", () => Project.precompose(layers, "Gộp")!),
    carryOff(...layers) {
      App.LayerClip.cut(layers);
      pasteElsewhere();
    },
  };
}
