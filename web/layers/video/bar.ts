import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import "./video.css";

/** Formats a speed with at most two decimals and no trailing zeros. */
const shortNumber = (speed: number): string => String(Math.round(speed * 100) / 100);

function speedText(speed: number, reversed: boolean): string {
  const text = speed === 1 ? "ngược" : `${shortNumber(speed)}x`;
  return reversed ? `◀ ${text}` : text;
}

/** Marks clips that are frozen, reversed or played at another speed. */
export function decorateBar(bar: HTMLElement, layer: Layer): void {
  const { freeze, freezeAt } = layer.data;
  if (freeze) {
    bar.classList.add("freeze");
    const at = (Number(freezeAt) || 0).toFixed(2);
    bar.title = `❄ Dừng hình (khung ${at}s của tệp) — kéo mép để đổi độ dài • ${bar.title}`;
    return;
  }
  const speed = App.clipSpeed(layer);
  const reversed = Boolean(layer.reverse);
  if (speed === 1 && !reversed) return;
  bar.classList.add("speedy");
  const label = bar.querySelector<HTMLElement>(".tl-bar-label");
  if (label) label.dataset.speed = speedText(speed, reversed);
  bar.title = `${reversed ? "◀ Phát ngược • " : ""}Tốc độ ${shortNumber(speed)}x • ${bar.title}`;
}
