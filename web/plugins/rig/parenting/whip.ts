import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Inplace } from "../../../model/inplace/api";
import { Project } from "../../../model/project/api";
import { Tracks } from "../../../model/tracks/api";
import { Viewer } from "../../../panels/viewer/api";
import { followPointer } from "../../../ui/drag";
import type { ParentingApi } from "../parenting-api";
import { Parenting } from "../parenting-api";

const SVG = "http://www.w3.org/2000/svg";

interface Point {
  x: number;
  y: number;
}

const pointOf = ({ clientX: x, clientY: y }: MouseEvent): Point => ({ x, y });

/** Returns the active clip of a row, or else its first clip. */
function clipOfRow(row: HTMLElement): Layer | null {
  const id = row.dataset["row"];
  const clips = id ? Tracks.clipsOf(id) : [App.getLayer(row.dataset["id"])].filter((one) => one !== null);
  const { time } = App.state;
  return clips.find((clip) => clip.start <= time && time < clip.start + clip.dur) ?? clips[0] ?? null;
}

function layerInPicture(client: Point): Layer | null {
  const { x: sx, y: sy } = Viewer.clientToStage(client.x, client.y);
  const { x, y } = Viewer.screenToComp(sx, sy);
  return Renderer.hitTest(x, y, App.state.time);
}

/** Returns the topmost layer whose clip, timeline row or picture is at a point of the window. */
function targetAt({ x, y }: Point): Layer | null {
  for (const element of document.elementsFromPoint(x, y)) {
    if (element === Viewer.overlay) return layerInPicture({ x, y });
    const bar = element.closest<HTMLElement>(".tl-bar[data-id]");
    const row = element.closest<HTMLElement>(".tl-row.layer");
    if (!bar && !row) continue;
    if (row && !Inplace.rowInCtx(row)) return null;
    const layer = bar ? App.getLayer(bar.dataset["id"]) : clipOfRow(row!);
    if (layer) return layer;
  }
  return null;
}

/** The line that the user drags from a layer's button to the new parent. It is drawn above everything else. */
class WhipLine {
  readonly #path = document.createElementNS(SVG, "path");
  readonly #dot = document.createElementNS(SVG, "circle");
  readonly #surface = document.createElementNS(SVG, "svg");

  constructor(readonly from: Point) {
    this.#surface.classList.add("whip-line");
    this.#dot.setAttribute("r", "4");
    this.#surface.append(this.#path, this.#dot);
    document.body.append(this.#surface);
  }

  draw({ x, y }: Point): void {
    const { from } = this;
    const bend = Math.min(60, Math.abs(y - from.y) / 2 + 20);
    const d = `M${from.x},${from.y} C${from.x - bend},${from.y} ${(from.x + x) / 2},${y} ${x},${y}`;
    this.#path.setAttribute("d", d);
    this.#dot.setAttribute("cx", String(x));
    this.#dot.setAttribute("cy", String(y));
  }

  end(): void {
    this.#surface.remove();
  }
}

function unmark(): void {
  for (const row of document.querySelectorAll(".whip-ok, .whip-no"))
    row.classList.remove("whip-ok", "whip-no");
}

function mark(target: Layer, valid: boolean): void {
  const rows = [...document.querySelectorAll<HTMLElement>(".tl-row.layer")].filter(Inplace.rowInCtx);
  const row = rows.find((one) => one.dataset["row"] === target.row || one.dataset["id"] === target.id);
  row?.classList.add(valid ? "whip-ok" : "whip-no");
}

export const whipping = {
  whip(press, dragged, button, { can = Project.canParent, done } = {}) {
    const { left, top, width, height } = button.getBoundingClientRect();
    const line = new WhipLine({ x: left + width / 2, y: top + height / 2 });
    line.draw(pointOf(press));
    let last = press;
    followPointer(document.body, press, {
      move(event) {
        last = event;
        line.draw(pointOf(event));
        unmark();
        const target = targetAt(pointOf(event));
        if (target && target.id !== dragged.id) mark(target, can(dragged, target));
      },
      end(how) {
        line.end();
        unmark();
        if (how !== "release") return;
        const target = targetAt(pointOf(last));
        if (done) done(target, last, Math.hypot(last.clientX - press.clientX, last.clientY - press.clientY));
        else if (target?.id !== dragged.id) {
          Parenting.forLayer(dragged, target?.id ?? null, !last.shiftKey);
        }
      },
    });
  },
} satisfies Partial<ParentingApi>;
