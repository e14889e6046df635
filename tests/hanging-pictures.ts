import type { Layer } from "../web/core/records";

/**
 * Functions that the tests in `hanging.walk.ts` run inside the page. They create layers, edit them, and check whether
 * an edit has changed how any frame looks.
 */

type Fields = Partial<Omit<Layer, "data">> & { data?: object };

export interface Scenes {
  /**
   * Creates a project with `buildScene`, which returns a function that makes an edit. Returns the times, in seconds,
   * at which this edit changes the picture. An empty list means that the picture never changes.
   */
  changed(buildScene: () => () => unknown): number[];
  add(type: string, fields?: Fields): Layer;
  key(layer: Layer, prop: string, values: readonly (readonly [t: number, value: number | number[]])[]): void;
  /** Attaches a layer to a bone, such as "head", and returns the skeleton layer. */
  hangOnBone(layer: Layer, bone: string): Layer;
  /** Makes a layer move along a new path and returns the layer that contains the path. */
  follow(layer: Layer): Layer;
  /** Moves layers into a new nested composition. Returns the layer that shows this composition. */
  gather(...layers: Layer[]): Layer;
  /** Cuts the layers, pastes them into a new composition, and adds a layer that shows this composition. */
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
  /**
   * Smallest colour difference, from 0 to 255, that counts as a change. Smaller differences appear when the edge of a
   * layer moves by a fraction of a pixel.
   */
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
    changed(buildScene) {
      Project.newProject();
      Project.setComp({ width: WIDTH, height: HEIGHT, duration: SECONDS, fps: 25, autoFit: false });
      App.state.time = 0;
      const edit = buildScene();
      const before = film();
      edit();
      const after = film();
      return TIMES.filter((_, i) => {
        const changedValues = after[i]!.filter(
          (value, k) => Math.abs(value - before[i]![k]!) > MIN_COLOUR_DIFFERENCE,
        );
        return changedValues.length >= MIN_CHANGED_VALUES;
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
