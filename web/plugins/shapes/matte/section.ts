/*
 * Builds the matte section of a panel: a source list, a mode list, an eye checkbox, buttons and a
 * hint. The controls keep no matte state of their own. They read the current layer through
 * `getLayer` whenever they need it and send changes to `Matte` for all layers that
 * `affectedLayers` returns.
 */
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import { Matte } from "../matte-api";
import { affectedLayers, dragToMatte, modeOf } from "./controls";

const { h } = util;

function sourceOptions(layer: Layer | null, sources: readonly Layer[]): [string, string][] {
  // Row numbers start at 1 for display. With no sources to label, the rows aren't requested at
  // all.
  const rows = new Map((sources.length ? Tracks.rows() : []).map((row) => [row.id, row.index + 1]));
  return [
    ["", "— Không dùng khuôn —"],
    ...sources.map((one): [string, string] => {
      // Sources that would form a loop stay in the list with a mark. `choose` is what rejects
      // them.
      const loop = Matte.can(layer, one) ? "" : "  (vòng lặp)";
      return [one.id, `${rows.get(one.row ?? "") ?? ""}. ${one.name}${loop}`];
    }),
  ];
}

/**
 * An empty id is the "no matte" entry and releases the layers. An id that no longer belongs to a
 * layer ends in the same warning as a loop.
 */
function choose(layer: Layer | null, id: string): void {
  const source = App.getLayer(id);
  if (!id) Matte.release(affectedLayers(layer));
  else if (source && Matte.can(layer, source)) Matte.set(affectedLayers(layer), source);
  else UI.toast("Không thể dùng clip đó làm khuôn (vòng lặp)", "warn");
}

function buttons({ field, getLayer }: SectionPort): HTMLElement {
  const pick = h(
    "button",
    {
      class: "btn small whip-button",
      type: "button",
      title: "Kéo thả từ nút này tới clip dùng làm khuôn trên timeline",
    },
    "◎ Pick whip",
  );
  pick.addEventListener("pointerdown", (press) => {
    // The layer is read at the press, not when the button is built, so a drag starts from the
    // layer that is current then.
    const layer = getLayer();
    if (layer) dragToMatte(press, layer.id, pick);
  });
  const below = { label: "Dùng hàng dưới (Ctrl+Alt+G)", run: () => void App.runCommand("matte.quick") };
  const release = { label: "Bỏ khuôn", run: () => void Matte.release(affectedLayers(getLayer())) };
  return h("div", { class: "matte-buttons" }, pick, field.button(below).el, field.button(release).el);
}

function note(layer: Layer | null): string {
  const uses = layer ? Matte.users(layer).length : 0;
  return uses
    ? `Clip này đang làm khuôn cho ${uses} clip khác.`
    : "Khuôn được vẽ đầy đủ (biến đổi, mặt nạ, keyframe) rồi nhân vào clip này. Một khuôn dùng được cho nhiều clip.";
}

export function buildSection(container: HTMLElement, layer: Layer, port: SectionPort): void {
  const { field, add, getLayer } = port;
  // The initial options hold just the current source, if there is one. `allOptions` builds the
  // full list, which needs a loop check per layer, and leaves out the layer itself.
  const source = field.select({
    options: sourceOptions(layer, [Matte.srcOf(layer)].filter(Boolean) as Layer[]),
    allOptions() {
      const now = getLayer();
      return sourceOptions(
        now,
        App.project.layers.filter((one) => one !== now),
      );
    },
    get: () => getLayer()?.matte?.src ?? "",
    set(id: string) {
      choose(getLayer(), id);
      // A rejected choice leaves the matte as it was, so the list has to show the stored source
      // again.
      source.refresh();
    },
  });
  const mode = field.select({
    options: Matte.MODES,
    get: () => modeOf(getLayer()),
    set: (value: string) => void Matte.setProp(affectedLayers(getLayer()), "mode", value, "Kiểu khuôn"),
  });
  // The box shows the visibility of the source, not of the layer being edited. Without a source it
  // is unchecked.
  const eye = field.checkbox({
    get() {
      const now = getLayer();
      return Boolean(now && Matte.srcOf(now)?.visible);
    },
    set: (on: boolean) => void Matte.setSrcEye(affectedLayers(getLayer()), on),
  });
  const text = h("p", { class: "hint" });
  const refresh = () => {
    text.textContent = note(getLayer());
  };
  refresh();
  // The hint joins the fields as an object with just `refresh`, so that its count of users can be
  // updated along with them.
  for (const one of [source, mode, eye, { refresh }]) add(one);
  container.append(
    UI.row("Lớp khuôn", source.el),
    UI.row("Kiểu", mode.el),
    UI.row("Hiện lớp khuôn (con mắt)", eye.el),
    buttons(port),
    text,
  );
}
