import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim, type PropRow } from "../../../model/anim/api";
import { Inplace } from "../../../model/inplace/api";
import { pick, selectedKinds } from "../../../shell/commands/targets";
import { type ClipLaneContext, clipLanes, type Lane, type TimelineView, timelineParts } from "../api";
import { startKeyDrag } from "./drag";
import { KEY_HERE, showHead } from "./head";
import { showMarks } from "./marks";
import { shownKeys } from "./places";
import { selectKeys } from "./select";
import "./keys.css";

/**
 * Whether the timeline shows a row for the property. There is no row if the property has keyframes but all of them
 * are hidden.
 */
const propShown = (layer: Layer, prop: string): boolean =>
  !Anim.hasKeys(layer, prop) || shownKeys(layer, prop).length > 0;

function toggleEase(keyId: string, layerId: string, prop: string): void {
  const key = App.getLayer(layerId)?.keys[prop]?.find(({ id }) => id === keyId);
  if (!key) return;
  App.edit("Kiểu keyframe", () => Anim.setInterp(key, Anim.interpOf(key) === "ease" ? "linear" : "ease"));
}

/**
 * Returns the ids of the keyframes that are selected after a press on the keyframe `id`. With Shift, the press adds
 * this keyframe to the selection or removes it. Without Shift, a press on a selected keyframe changes nothing, so
 * that the user can drag the whole selection.
 */
function keysAfter(id: string, withShift: boolean): readonly string[] {
  const { selectedKeys: keys } = App.state;
  if (!keys.includes(id)) return withShift ? [...keys, id] : [id];
  return withShift ? keys.filter((one) => one !== id) : keys;
}

function pressKey(tl: TimelineView, press: PointerEvent, mark: HTMLElement): void {
  const { kid = "", layer = "", prop = "" } = mark.dataset;
  // Double clicks are detected here: the first press rebuilds the keyframe marks, so the browser wouldn't report a
  // double click.
  const twice = !press.shiftKey && util.isDouble(`key${kid}`, press.clientX, press.clientY);
  selectKeys(keysAfter(kid, press.shiftKey), [layer]);
  if (!App.state.selectedKeys.includes(kid)) tl.api.schedule();
  else startKeyDrag(tl, press, kid, press.altKey, () => twice && toggleEase(kid, layer, prop));
}

function pressHead(tl: TimelineView, { layer = "", prop = "" }: DOMStringMap): void {
  App.state.selectedProp = { layerId: layer, prop };
  if (!App.state.selection.includes(layer)) App.setSelection([layer]);
  pick("property");
  tl.api.schedule();
}

function pressRow(tl: TimelineView, row: HTMLElement, press: PointerEvent): void {
  const target = press.target as Element;
  const mark = target.closest<HTMLElement>(".kf");
  if (mark) {
    press.stopPropagation();
    if (press.button === 0) pressKey(tl, press, mark);
  } else if (target.closest(".tl-head")) pressHead(tl, row.dataset);
}

function lane({ tl, layer, pps, shift, hint }: ClipLaneContext, prop: string): Lane {
  const { h } = util;
  const near = ({ t }: Keyframe) => tl.near(t * pps + shift);
  return {
    key: `prop ${layer.id} ${prop}`,
    make() {
      const ipctx = Inplace.ctxKey();
      const row = h("div", { class: "tl-row prop", dataset: { layer: layer.id, prop, ipctx } });
      row.addEventListener("pointerdown", (event) => pressRow(tl, row, event));
      return row;
    },
    shows: () => `${tl.renders} ${tl.span.from} ${tl.span.to}`,
    fill(row) {
      if (!row.firstChild) row.append(h("div", { class: "tl-head" }), h("div", { class: "tl-track" }));
      const [head, track] = row.children as unknown as [HTMLElement, HTMLElement];
      const { selectedProp } = App.state;
      row.classList.toggle("prop-sel", selectedProp?.layerId === layer.id && selectedProp.prop === prop);
      row.classList.toggle("has-expr", Boolean(App.Expr?.isOn(layer, prop)));
      showHead(head, layer, prop, hint);
      showMarks(track, layer, prop, shownKeys(layer, prop).filter(near), pps);
    },
  };
}

clipLanes.add({
  id: "properties",
  order: 20,
  lanes(context) {
    const { layer } = context;
    const rows = Anim.listProps(layer).filter(({ prop }) => propShown(layer, prop));
    return rows.map(({ prop }) => lane(context, prop));
  },
});

/**
 * Highlights the keyframe buttons of all properties that have a keyframe at the playhead.
 *
 * Only rows of nested compositions have `iphost` (the id of the outer composition) and `ipchain` (the ids of the
 * layers in which the composition is nested).
 */
function markKeysHere(tl: TimelineView): void {
  const { time } = App.state;
  for (const keyButton of tl.rows.querySelectorAll(`.${KEY_HERE}`)) {
    const { layer: id, prop = "", iphost, ipchain } = keyButton.closest<HTMLElement>(".tl-row")!.dataset;
    const mark = () => {
      const layer = App.getLayer(id);
      if (layer) keyButton.classList.toggle("on", Boolean(Anim.keyAt(layer, prop, App.state.time)));
    };
    if (iphost && ipchain) Inplace.inChild(iphost, ipchain.split(","), time, mark);
    else mark();
  }
}

/** Whether the timeline hides the row of the property, for example because its last keyframe was deleted. */
function isRowHidden(layer: Layer, prop: string): boolean {
  const includesProp = (rows: readonly PropRow[]) => rows.some((row) => row.prop === prop);
  return !includesProp(Anim.listProps(layer)) && includesProp(Anim.listProps(layer, true));
}

selectedKinds.add({
  id: "property",
  order: 60,
  name: "một thuộc tính",
  has: () => App.state.selection.includes(App.state.selectedProp?.layerId ?? ""),
  // When the last keyframe of a property is deleted, its timeline row vanishes. Keys such as Ctrl+C then skip the
  // property (`leaves` returns true) and act on its clip, which is still selected. Only the Delete key
  // still acts on the property, so that pressing it once too often can't delete the clip.
  leaves(action) {
    const { layerId, prop = "" } = App.state.selectedProp ?? {};
    const layer = App.getLayer(layerId);
    return action !== "delete" && layer !== null && isRowHidden(layer, prop);
  },
  leave() {
    if (!App.state.selectedProp) return;
    App.state.selectedProp = null;
    App.Timeline?.schedule();
  },
});
App.on("selection:changed", ({ ids }) => {
  if (!ids.includes(App.state.selectedProp?.layerId ?? "")) App.state.selectedProp = null;
});

timelineParts.add({
  id: "keys-here",
  order: 30,
  attach: (tl) => tl.on("time:changed", ({ playing }) => playing || tl.inComp(() => markKeysHere(tl))),
});
