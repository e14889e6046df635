/*
 * Changes the pins of a layer and the settings that apply to all of them. The exported actions for
 * settings, deletion and joints wrap their change in one `App.edit` and then ask the renderer for
 * a new picture, while `copyPinDrivers` and `edits.removePins` open no edit themselves. A pin's
 * keys, expressions and links lie on the layer under names built from the pin's id, so they must
 * be copied or removed together with the pin.
 */
import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { copyAnimation } from "../../../model/anim/copying";
import { UI } from "../../../ui/api";
import type { PuppetApi } from "../puppet-api";
import { Puppet, type PuppetData, type PuppetPin } from "../puppet-api";
import { propOf } from "./pins";

/** Names of the settings that apply to all pins of a layer. */
export type Setting = "density" | "expand" | "stiffness" | "showMesh" | "jointSoft" | "ik";

/** Returns the selected layer if it can be deformed with pins. */
export function currentLayer(): Layer | null {
  const layer = App.getSelectedLayer();
  return layer && Puppet.supported(layer) ? layer : null;
}

function edit(label: string, work: () => void): void {
  App.edit(label, () => {
    work();
  });
  Renderer.request();
}

export function setSetting(key: Setting, value: PuppetData[Setting]): void {
  const layer = currentLayer();
  if (!layer) return;
  // The coalesce key joins the layer's id and the setting's name, so density and stiffness, or the
  // same setting on two layers, have different keys.
  App.edit(
    `Puppet: ${key}`,
    () => {
      Object.assign(Puppet.ensure(layer), { [key]: value });
    },
    { coalesce: `puppet:${layer.id}:${key}`, change: { source: "prop" } },
  );
  Renderer.request();
}

interface Linked {
  links?: { prop?: string }[];
}

/** A link lets the loudness of a sound change a property. Returns whether this property is the position of the pin. */
const movesPin = ({ prop }: { prop?: string }, { id }: PuppetPin): boolean =>
  prop === `pinX:${id}` || prop === `pinY:${id}`;

/** Copies everything that controls a pin to a layer with the same pin. */
export function copyPinDrivers(from: Readonly<Layer & Linked>, to: Layer & Linked, pin: PuppetPin): void {
  copyAnimation(from, to, propOf(pin.id));
  const links = from.links?.filter((link) => movesPin(link, pin)) ?? [];
  // The copies are added to the links that the target already has. Without matching links,
  // `to.links` stays as it was, even if undefined.
  if (links.length) to.links = [...(to.links ?? []), ...util.clone(links)];
}

/** Removes everything that controls a pin. */
function removePinDrivers(layer: Layer & Linked, pin: PuppetPin): void {
  const { id } = pin;
  delete layer.keys[propOf(id)];
  delete layer.expr?.[propOf(id)];
  if (layer.links) layer.links = layer.links.filter((link) => !movesPin(link, pin));
  // A selection that names the deleted pin must not remain.
  if (layer.rt.pinSel === id) layer.rt.pinSel = null;
}

export function deletePin(layer: Layer, pin: PuppetPin): void {
  edit("Xóa ghim", () => Puppet.removePins(layer, [pin]));
}

export function clearPins(): void {
  const layer = currentLayer();
  if (!layer?.puppet) return;
  edit("Xóa tất cả ghim", () => {
    // The layer's own pin array is passed as the list to delete. This works because `removePins`
    // assigns a new array and doesn't shorten the one it loops over.
    Puppet.removePins(layer, layer.puppet!.pins);
    layer.puppet!.nextN = 1;
  });
}

export function toggleJoint(layer: Layer | null, id = layer?.rt.pinSel): void {
  if (!layer?.puppet) return;
  const pin = id ? Puppet.findPin(layer, id) : null;
  if (!pin) {
    UI.toast("Bấm chọn 1 ghim trước", "warn");
    return;
  }
  edit("Đổi loại ghim", () => {
    // A free pin has no `joint` property at all, instead of one that is false.
    if (pin.joint) delete pin.joint;
    else pin.joint = true;
  });
}

/** Returns the selected layers that have pins. */
export const pinLayers = () => App.getSelectedLayers().filter((layer) => layer.puppet?.pins.length);

export const edits = {
  // Runs inside the edit of its caller, for example `deletePin`. Pins are compared by identity, so
  // `gone` must hold the objects from `puppet.pins`, not copies of them.
  removePins(layer, gone) {
    const { puppet } = layer;
    if (!puppet) return;
    for (const pin of gone) removePinDrivers(layer, pin);
    puppet.pins = puppet.pins.filter((pin) => !gone.includes(pin));
  },

  keyAll() {
    const layers = pinLayers();
    if (!layers.length) {
      UI.toast("Hãy chọn lớp Puppet đã có ghim", "warn");
      return 0;
    }
    // The time is read once, so the keys of all layers get the same time.
    const t = App.state.time;
    let count = 0;
    edit("Keyframe mọi ghim", () => {
      for (const layer of layers) {
        for (const { id } of layer.puppet!.pins) {
          const value = Anim.valueRaw(layer, propOf(id), t) as PropValue;
          Anim.setKey(layer, propOf(id), t, Anim._copy(value));
          count++;
        }
        layer.expanded = true;
      }
    });
    UI.toast(`Đã keyframe ${count} ghim tại đầu phát`);
    return count;
  },
} satisfies Partial<PuppetApi>;
