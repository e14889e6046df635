import { App } from "../../../core/app";
import { at, invMat, minus, type Pair, pairOf, plus } from "../../../core/geometry";
import type { Layer, LayerRuntime } from "../../../core/records";
import { Engine } from "../../../engine/playback/api";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { Inplace } from "../../../model/inplace/api";
import { pieceAt, piecesOf } from "../../../model/pieces";
import { Viewer } from "../../../panels/viewer/api";
import { MotionRec, type RecordedKind, type RecordedProperty } from "../motion-record-api";
import { speed } from "./options";

/**
 * One recorded property, with the times (`ts`) and values (`vs`) of its samples. The layer is looked up by its id,
 * because undo may replace it. `runtimes` contains the runtime data of all parts of the layer, if it was cut. This
 * data must be cleaned up at the end even if the layer no longer exists.
 */
interface RecordedSamples {
  layerId: string;
  prop: string;
  kind: RecordedKind;
  runtimes: LayerRuntime[];
  ts: number[];
  vs: Pair[];
  /**
   * Distance in x and y from the pointer to the layer or puppet pin that the user moves, measured when the recording
   * began. It is added to each position of the pointer, so that nothing jumps to the pointer.
   */
  grab: Pair;
}

/** A running recording of a movement that the user draws with the pointer. */
export class MotionRecording {
  /** The recorded positions of the pointer, one per drawn frame, in coordinates of the edited composition. */
  readonly trail: Pair[] = [];
  readonly items: RecordedSamples[];
  /** Volume of the sound before the recording muted it. Null if the sound isn't muted. */
  readonly #volumeBefore: number | null;
  readonly #loopBefore = Engine.loop;
  /** Functions that remove the event handlers of this recording. */
  readonly #removeListeners: (() => void)[] = [];

  constructor(
    readonly kind: RecordedKind,
    targets: readonly RecordedProperty[],
    public pointer: Pair,
  ) {
    if (Engine.playing) Engine.pause();
    // Playback that starts at the end jumps to the beginning, which would interrupt the recording.
    if (App.state.time >= Engine.maxTime() - 1e-6) Engine.seek(0);
    const { time } = App.state;
    this.items = targets.map(({ layer, prop, pinId }) => {
      const position = (Anim.valueRaw(layer, prop, time) as Pair).slice(0, 2) as Pair;
      // While the recording runs, the layer or pin is drawn at the position `cur`, which belongs to the time `curT`.
      const rec = { kind, id: pinId, cur: position, curT: time };
      const runtimes = piecesOf(layer).map(({ rt }) => Object.assign(rt, { rec }));
      const grab = minus(position, this.#underPointer(layer, time));
      return { layerId: layer.id, prop, kind, runtimes, ts: [], vs: [], grab };
    });
    this.#sample();
    this.#removeListeners.push(
      App.on("time:changed", ({ playing }) => playing && this.#sample()),
      App.on("play:end", () => void MotionRec.finish(true)),
    );
    Engine.rate = speed();
    Engine.loop = false;
    // The user is already moving the pointer. If playback started with a delay, the beginning of the movement would be
    // lost.
    Engine.startsAtOnce = true;
    Engine.play();
    const { master } = Engine;
    this.#volumeBefore = master && !MotionRec.options.audio ? master.gain.value : null;
    if (master && this.#volumeBefore !== null) master.gain.value = 0;
  }

  #underPointer(layer: Layer, t: number): Pair {
    if (this.kind === "pin") return pairOf(Renderer.toLocal(layer, t, ...this.pointer));
    return at(invMat(Renderer.parentMatrix(layer, t)), this.pointer);
  }

  /** Records the pointer's position once per frame, however often the pointer moves. */
  #sample(): void {
    const { time } = App.state;
    // A nested composition that is edited within its parent can move while the pointer rests. The pointer's position
    // within the nested composition then changes, so it is read again for each frame.
    if (Inplace.active() && Viewer.mouse) this.pointer = pairOf(Viewer.mouse);
    for (const item of this.items) {
      const layer = App.getLayer(item.layerId);
      if (!layer) continue;
      const value = plus(this.#underPointer(pieceAt(layer, time), time), item.grab);
      item.ts.push(time);
      item.vs.push(value);
      for (const { rec } of item.runtimes) if (rec) Object.assign(rec, { cur: value, curT: time });
    }
    this.trail.push([...this.pointer]);
    Renderer.request();
  }

  /** Ends the recording. Everything is restored except the playhead, which stays where it is. */
  end(): void {
    for (const removeListener of this.#removeListeners) removeListener();
    for (const rt of this.items.flatMap(({ runtimes }) => runtimes)) delete rt.rec;
    if (Engine.playing) Engine.pause();
    Engine.rate = 1;
    Engine.loop = this.#loopBefore;
    Engine.startsAtOnce = false;
    if (Engine.master && this.#volumeBefore !== null) Engine.master.gain.value = this.#volumeBefore;
    Engine.syncMedia(false);
    Renderer.request();
  }
}
