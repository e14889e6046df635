/*
 * Adds the panel section in which a layer's links are edited; it is left out for layers that store
 * a sound's loudness themselves. `build` makes one card per link, and a card finds its link by its
 * index in `layer.links`. The fields read the link through getters and change it through the port.
 * Changed and added links are also remembered in `Amplitude.linkPrefs`, which supplies the
 * starting values when a link is added or gets another property.
 */
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { sections } from "../../../core/registry";
import { util } from "../../../core/util";
import { canSound } from "../../../model/layer";
import { UI } from "../../../ui/api";
import { iconButton } from "../../../ui/icons";
import { Amplitude, type AmplitudeLink } from "../amplitude-api";
import { likelyAmplitude, targetChoices } from "./choices";
import { isAmplitude } from "./data";
import "./amplitude.css";

const { h } = util;

const NONE =
  "Chưa có lớp Biên độ (ở bất kỳ bố cục nào). Chọn lớp âm thanh/video rồi dùng Lớp > Âm thanh > Amplitude / Chuyển âm thanh thành keyframe.";

/**
 * Only the threshold has limits. The ends of the range may be negative or in reverse order, such
 * as 0 to -40 for `posY`. The threshold must stay below 1, because `linkValue` divides by 1 -
 * `thr`.
 */
const NUMBERS = [
  { key: "min", label: "Nhỏ nhất (min)", step: 1, decimals: 1 },
  { key: "max", label: "Lớn nhất (max)", step: 1, decimals: 1 },
  { key: "thr", label: "Ngưỡng", min: 0, max: 0.95, step: 0.01, decimals: 2 },
] as const;

/**
 * One link in the properties panel. A link lets a property follow the loudness of a sound. Its record is looked up
 * each time, because undo replaces all records.
 */
class LinkCard {
  constructor(
    readonly port: SectionPort,
    readonly index: number,
  ) {}

  get link(): AmplitudeLink | undefined {
    return this.port.getLayer()?.links?.[this.index];
  }

  /** Changes fields of the link. Quick successive changes of the same field become one undo step. */
  change(label: string, change: Partial<AmplitudeLink>): void {
    // The key joins the card's index and the changed field, for example `link0:min`, so that edits
    // of the same field in two cards don't share a key.
    this.port.edit(label, `link${this.index}:${Object.keys(change)}`, () => {
      if (this.link) Amplitude.linkPrefs.remember(Object.assign(this.link, change));
    });
  }

  retarget(prop: string): void {
    this.port.restructure("Đổi thuộc tính liên kết", () => {
      // The range has to change together with the property, because units differ: 100 to 130 is a
      // modest scale in percent, but as `rotation` it would turn the layer by more than 100
      // degrees. The sound (`amp`) is kept.
      const range = Amplitude.linkPrefs.defaultsFor(prop);
      if (this.link) Amplitude.linkPrefs.remember(Object.assign(this.link, { prop, ...range }));
    });
  }

  remove(): void {
    // Removing a link moves the later ones down by one index, so cards that were built before the
    // removal no longer match their links.
    this.port.restructure("Xóa liên kết biên độ", (layer) => void layer.links?.splice(this.index, 1));
  }

  /**
   * Creates a text that shows the sound's loudness at the playhead, and the value that the layer's property gets from
   * it. The text is updated as long as the panel is visible.
   */
  readout(): HTMLElement {
    const el = h("div", { class: "hint amp-readout" });
    const refresh = () => {
      const layer = this.port.getLayer();
      const { link } = this;
      if (!layer || !link) return;
      const { time } = App.state;
      const level = Amplitude.valueAt(link.amp, time, layer).toFixed(2);
      // With a level of 0.6, a threshold of 0.2 and a range of 100 to 130, the link is open by 0.4
      // / 0.8 = 0.5, and the text shows 115.0.
      const value = Amplitude.linkValue(link, time, layer).toFixed(1);
      el.textContent = `Biên độ lúc này: ${level}  →  giá trị ${value}`;
    };
    this.port.add({ refresh });
    // The listener ends itself at the first time change after the element has left the page. The
    // element must therefore be attached before the time changes again.
    const off = App.on("time:changed", () => (el.isConnected ? refresh() : off()));
    return el;
  }

  build(container: HTMLElement, layer: Layer): void {
    const { port } = this;
    const target = port.field.select({
      options: targetChoices(layer),
      get: () => this.link?.prop ?? "",
      set: (prop) => this.retarget(String(prop)),
    });
    const amplitude = port.field.select({
      options: Amplitude.choicesFor(layer, this.link?.amp),
      get: () => this.link?.amp ?? "",
      set: (amp) => this.change("Chọn biên độ", { amp: String(amp) }),
    });
    const remove = iconButton("close", "Xóa liên kết", () => this.remove());
    const body = port.card(container, `amp-link${this.index}`, "Thu gọn / mở rộng", [
      port.add(target).el,
      remove,
    ]);
    body.append(UI.row("Biên độ", port.add(amplitude).el));
    for (const { key, label, ...limits } of NUMBERS) {
      const field = port.field.number({
        ...limits,
        get: () => Number(this.link?.[key]) || 0,
        set: (value: number) => this.change(label, { [key]: value }),
      });
      body.append(UI.row(label, port.add(field).el));
    }
    body.append(this.readout());
  }
}

function addLink(layer: Layer): void {
  const { lastProp } = Amplitude.linkPrefs.load();
  // The property used last may not be available on this layer, for example if it belongs to a
  // puppet pin.
  const prop = targetChoices(layer).some(([id]) => id === lastProp) ? lastProp : "scale";
  const link = { prop, amp: likelyAmplitude(), ...Amplitude.linkPrefs.defaultsFor(prop) };
  layer.links = [...(layer.links ?? []), link];
  Amplitude.linkPrefs.remember(link);
}

function build(body: HTMLElement, layer: Layer, port: SectionPort): void {
  const button = (label: string, run: () => void) => port.field.button({ label, run }).el;
  const convert = () => void App.runCommand("amp.convert");
  if (canSound(layer)) {
    body.append(button("Chuyển âm thanh của lớp này thành Biên độ...", convert));
  }
  if (!Amplitude.list(true).length) body.append(h("p", { class: "hint" }, NONE));
  for (const index of (layer.links ?? []).keys()) new LinkCard(port, index).build(body, layer);
  // The callback uses the layer it is given, not the one from building the section, which undo may
  // have replaced since.
  body.append(
    button("+ Thêm liên kết biên độ", () => port.restructure("Thêm liên kết biên độ", (now) => addLink(now))),
  );
}

sections.add({
  id: "amp-links",
  title: "Liên kết biên độ (Amplitude)",
  order: 70,
  appliesTo: (layer) => !isAmplitude(layer),
  build,
});
