import { App } from "../../core/app";
import type { SectionPort } from "../../core/defs";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import type { NumOptions } from "./api";
import type { NumState } from "./num-field";

const POINT: NumOptions = { step: 1, decimals: 1 };
const PERCENT: NumOptions = { step: 0.5, decimals: 1, suffix: "%" };

/** Shows whether both sides of the scale change together. */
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

export function buildTransform(body: HTMLElement, layer: Layer, port: SectionPort, state: NumState): void {
  const pair = (prop: string, options: NumOptions) => [0, 1].map((i) => port.numField(prop, i, options));
  if (App.Parenting) body.append(UI.row("Lớp cha", App.Parenting.select(layer)));
  port.animRow(body, "anchor", pair("anchor", POINT));
  port.animRow(body, "pos", pair("pos", POINT));
  port.animRow(body, "scale", [...pair("scale", PERCENT), linkButton(state)]);
  port.animRow(body, "rotation", [port.numField("rotation", null, { step: 0.5, decimals: 1, suffix: "°" })]);
  const opacity = { step: 0.5, decimals: 0, suffix: "%", min: 0, max: 100 };
  port.animRow(body, "opacity", [port.numField("opacity", null, opacity)]);
  App.DistortWarp?.buildTransformFields(body, layer, port);
}
