/*
 * Builds the settings section for layers that swap mouth pictures. Each control reads the layer's
 * data afresh through the port and writes back through it under a named step. Choosing a picture
 * restructures the section, because the offset rows and the second threshold exist only for slots
 * that have a picture. Other changes are plain edits.
 */
import { App } from "../../../core/app";
import type { SectionPort } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { sections } from "../../../core/registry";
import { Media } from "../../../engine/media/api";
import { UI } from "../../../ui/api";
import type { MouthPicture, MouthSlot, MouthSwapData } from "../mouth-swap-api";
import { isMouth, mouthData } from "./layer-type";

const LABELS: Record<MouthSlot, string> = { closed: "Miệng đóng", mid: "Nửa mở", open: "Miệng mở" };

const OFFSETS = [
  { key: "dx", label: "Lệch X", step: 1, decimals: 1 },
  { key: "dy", label: "Lệch Y", step: 1, decimals: 1 },
  { key: "k", label: "Tỉ lệ ảnh", min: 0.05, max: 10, step: 0.01, decimals: 2 },
] as const;

const THRESHOLD = { min: 0.01, max: 0.99, step: 0.01, decimals: 2 };

/**
 * Returns the project's pictures that can be chosen for a mouth. The chosen picture is included even if its file is
 * missing.
 */
function pictureChoices(slot: MouthSlot, chosen: string | undefined): [string, string][] {
  // The chosen picture stays in the list even if its file is missing, so that the field still has
  // an entry for its current value.
  const pictures = Media.list().filter(
    ({ id, kind, missing }) => kind === "image" && (!missing || id === chosen),
  );
  // Only the half-open picture can be removed again. The other two slots offer the empty choice
  // just until a picture is chosen.
  const none: [string, string][] = slot === "mid" || !chosen ? [["", "(không dùng)"]] : [];
  return [...none, ...pictures.map(({ id, name }): [string, string] => [id, name])];
}

function build(body: HTMLElement, layer: Layer, port: SectionPort): void {
  // Ask the port each time, because the layer object passed to build may have been replaced since.
  const data = (): MouthSwapData => mouthData(port.getLayer() ?? layer);

  const pictureRow = (slot: MouthSlot) => {
    const choose = (mediaId: string) => {
      // Another picture in the same slot keeps the offsets and scale of the previous one. Clearing
      // the slot drops them, so the next picture starts at 0, 0 and scale 1.
      const known = data()[slot] ?? { dx: 0, dy: 0, k: 1 };
      data()[slot] = mediaId ? { ...known, mediaId } : null;
    };
    const choices = () => pictureChoices(slot, data()[slot]?.mediaId);
    const field = port.field.select({
      options: choices(),
      // Pictures may be imported while the section is open.
      allOptions: choices,
      get: () => data()[slot]?.mediaId ?? "",
      set: (id) => port.restructure("Đổi ảnh miệng", () => choose(String(id))),
    });
    body.append(UI.row(LABELS[slot], port.add(field).el));
  };

  // The closed picture gets no such rows, because the others are placed relative to it.
  const offsetRows = (slot: MouthSlot) => {
    for (const { key, label, ...limits } of OFFSETS) {
      const step = key === "k" ? "Tỉ lệ ảnh miệng" : "Lệch ảnh miệng";
      const field = port.field.number({
        ...limits,
        get: () => data()[slot]?.[key] ?? 0,
        set: (value: number) =>
          port.edit(step, `ms:${slot}${key}`, () => {
            // If the slot has been emptied, the value goes into a temporary object and the layer
            // stays unchanged.
            Object.assign(data()[slot] ?? {}, { [key]: value } satisfies Partial<MouthPicture>);
          }),
      });
      body.append(UI.row(label, port.add(field).el, "mouth-offset"));
    }
  };

  const thresholdRow = (key: "thr" | "thr2", label: string) => {
    const field = port.field.number({
      ...THRESHOLD,
      get: () => data()[key],
      set: (value: number) => port.edit(label, `ms:${key}`, () => void (data()[key] = value)),
    });
    body.append(UI.row(label, port.add(field).el));
  };

  pictureRow("closed");
  for (const slot of ["mid", "open"] as const) {
    pictureRow(slot);
    if (data()[slot]) offsetRows(slot);
  }
  const amplitude = port.field.select({
    options: App.Amplitude?.choicesFor(layer, data().amp) ?? [],
    get: () => data().amp,
    set: (amp) => port.edit("Chọn biên độ", "ms:amp", () => void (data().amp = String(amp))),
  });
  body.append(UI.row("Biên độ", port.add(amplitude).el));
  thresholdRow("thr", "Ngưỡng mở");
  // The second threshold separates half open from fully open, so it has no use with two pictures.
  if (data().mid) thresholdRow("thr2", "Ngưỡng mở hẳn");
}

sections.add({ id: "mouthswap", title: "Đổi miệng", order: 5, appliesTo: isMouth, build });
