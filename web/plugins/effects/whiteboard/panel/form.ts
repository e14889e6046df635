import type { SchemaItem, SectionPort } from "../../../../core/defs";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import type { DialogContent, Field } from "../../../../ui/api";
import { Whiteboard, type WhiteboardSettings } from "../../whiteboard-api";

export const hint = (text = ""): HTMLElement => util.h("div", { class: "hint", text });

/** The section of the properties panel in which the user sets how an animated hand seems to draw the layer. */
export class Form {
  constructor(
    readonly container: HTMLElement,
    readonly layer: Layer,
    readonly port: SectionPort,
  ) {}

  /** Returns the layer's current object, because undo may have replaced the one in `layer`. */
  get now(): Layer {
    return this.port.getLayer() ?? this.layer;
  }

  get settings(): WhiteboardSettings {
    return Whiteboard.cfg(this.now);
  }

  change(label: string, key: string, change: (settings: WhiteboardSettings) => void, retime = false): void {
    this.port.edit(label, `wb:${key}`, (layer) => {
      const settings = Whiteboard.cfg(layer);
      change(settings);
      layer.wb = settings;
      if (retime) Whiteboard.retime(layer);
    });
  }

  row(label: string, content: DialogContent, to = this.container): void {
    to.append(this.port.UI.row(label, content, "wb-row"));
  }

  /** Adds a field for a setting. The field's label is also the name of its undo steps. */
  field<K extends keyof WhiteboardSettings>(
    type: "number" | "color" | "select",
    label: string,
    key: K,
    options: SchemaItem,
    to?: HTMLElement,
  ): Field {
    const field = this.port.field[type]({
      get: () => this.settings[key] ?? "",
      set: (value: WhiteboardSettings[K]) =>
        this.change(label, key, (settings) => void (settings[key] = value), key === "dur"),
      ...options,
    });
    field.input?.setAttribute("aria-label", label);
    this.row(label, [this.port.add(field).el, options.placeholder && hint(options.placeholder)], to);
    return field;
  }
}
