import { App } from "../../core/app";
import type { SectionPort } from "../../core/defs";
import { DEFAULT_ORDER } from "../../core/ordered";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { type NumOptions, transformRows } from "./api";
import type { NumState } from "./num-field";

/**
 * Order number of the transform section's own rows. Rows that other modules add to the section (`transformRows`) come
 * before them if their order number is lower.
 */
const TRANSFORM_ORDER = 50;

const POINT: NumOptions = { step: 1, decimals: 1 };
const PERCENT: NumOptions = { step: 0.5, decimals: 1, suffix: "%" };

/** Creates the button that links the width and height of the scale, so that they change in proportion. */
function linkButton(state: NumState): HTMLElement {
  const title = "Khóa tỉ lệ ngang/dọc";
  const button = util.h("button", { type: "button", title, "aria-label": title });
  const show = () => {
    button.className = state.linked ? "icon-btn linkbtn on" : "icon-btn linkbtn";
    button.innerHTML = App.icon(state.linked ? "lock" : "unlock", 14);
  };
  button.addEventListener("click", () => {
    state.linked = !state.linked;
    show();
  });
  show();
  return button;
}

function ownRows(body: HTMLElement, port: SectionPort, state: NumState): void {
  const pair = (prop: string, options: NumOptions) => [0, 1].map((i) => port.numField(prop, i, options));
  port.animRow(body, "anchor", pair("anchor", POINT));
  port.animRow(body, "pos", pair("pos", POINT));
  port.animRow(body, "scale", [...pair("scale", PERCENT), linkButton(state)]);
  port.animRow(body, "rotation", [port.numField("rotation", null, { step: 0.5, decimals: 1, suffix: "°" })]);
  const opacity = { step: 0.5, decimals: 0, suffix: "%", min: 0, max: 100 };
  port.animRow(body, "opacity", [port.numField("opacity", null, opacity)]);
}

export function buildTransform(body: HTMLElement, layer: Layer, port: SectionPort, state: NumState): void {
  const others = (first: boolean) =>
    transformRows.each((rows) => {
      if ((rows.order ?? DEFAULT_ORDER) < TRANSFORM_ORDER === first) rows.build(body, layer, port);
    });
  others(true);
  ownRows(body, port, state);
  others(false);
}
