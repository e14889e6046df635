import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { stored } from "../../../../core/stored";
import { isSameName } from "../../../../core/text";
import { Media } from "../../../../engine/media/api";
import { Renderer } from "../../../../engine/renderer/api";
import { ENDLESS_PICTURE, isEndlessPicture } from "../../../../engine/svg/check";
import { UI } from "../../../../ui/api";
import { type CustomHandApi, type CustomHandEntry, type PictureHand, Whiteboard } from "../../whiteboard-api";

/**
 * Maximum width and height in pixels of a user's own picture of a hand with a pen. In a project, such a hand can seem
 * to draw a layer.
 */
export const PROJECT_COPY_PX = 720;
/**
 * The program keeps smaller copies of these pictures in a list for use in other projects. This is their maximum width
 * and height in pixels, because there is little storage space for the list.
 */
const LIST_COPY_PX = 420;

export async function loadPicture(source: Blob | string): Promise<HTMLImageElement> {
  if (typeof source !== "string" && (await isEndlessPicture(source)))
    throw new Error(`Ảnh ${ENDLESS_PICTURE}`);
  const address = typeof source === "string" ? source : URL.createObjectURL(source);
  const picture = new Image();
  picture.src = address;
  try {
    await picture.decode();
    return picture;
  } catch {
    throw new Error("Không đọc được ảnh");
  } finally {
    if (typeof source !== "string") URL.revokeObjectURL(address);
  }
}

/** Returns a copy of the picture whose longer side has at most `longest` pixels. */
export function scaled(picture: HTMLImageElement, longest: number): HTMLCanvasElement {
  const { naturalWidth, naturalHeight } = picture;
  const scale = Math.min(1, longest / Math.max(naturalWidth, naturalHeight, 1));
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(naturalHeight * scale));
  const ctx = canvas.getContext("2d")!;
  ctx.imageSmoothingQuality = "high";
  ctx.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** Whether the value is a valid entry in the user's list of own hand pictures. The stored list may be damaged. */
function isEntry(value: Partial<CustomHandEntry> | null): value is CustomHandEntry {
  return [value?.id, value?.name, value?.file, value?.png].every((text) => typeof text === "string");
}

function store(entries: readonly CustomHandEntry[]): void {
  const { LIB_KEY, LIB_MAX } = Whiteboard.customHand;
  if (stored.keep(LIB_KEY, entries.slice(0, LIB_MAX))) return;
  UI.toast("Không lưu được vào danh sách bàn tay (bộ nhớ đầy)", "warn");
}

async function imported({ id, name, file, tip }: CustomHandEntry, picture: Blob): Promise<PictureHand> {
  const [item] = await Media.importFiles([new File([picture], file, { type: "image/png" })]);
  if (!item) throw new Error("Không nhập được ảnh bàn tay");
  return { media: item.id, tip, lib: id, name };
}

const pngOf = (canvas: HTMLCanvasElement): Promise<Blob> =>
  new Promise((resolve, reject) => {
    canvas.toBlob((file) => (file ? resolve(file) : reject(new Error("Không đọc được ảnh"))), "image/png");
  });

export const handLibrary = {
  LIB_KEY: "svl.wbHands.v1",
  LIB_MAX: 10,

  lib() {
    const list = stored.read(Whiteboard.customHand.LIB_KEY);
    return Array.isArray(list) ? list.filter(isEntry) : [];
  },

  removeLib: (id) => store(Whiteboard.customHand.lib().filter((entry) => entry.id !== id)),

  async addImage(file, tip, given) {
    const name = (given || file.name || "Bàn tay").replace(/\.[a-z0-9]+$/i, "");
    const picture = await loadPicture(file);
    const id = `h${Date.now().toString(36)}`;
    const png = scaled(picture, LIST_COPY_PX).toDataURL("image/png");
    const entry = { id, name, file: `Ban tay - ${name} (${id}).png`, tip, png, t: Date.now() };
    store([entry, ...Whiteboard.customHand.lib().filter((one) => one.id !== id)]);
    return imported(entry, await pngOf(scaled(picture, PROJECT_COPY_PX)));
  },

  async useLib(entry) {
    const { id, name, file, tip, png } = entry;
    const present = Media.list().find((item) => isSameName(item.name, file) && !item.missing);
    if (present) return { media: present.id, tip, lib: id, name };
    return imported(entry, await pngOf(scaled(await loadPicture(png), LIST_COPY_PX)));
  },

  set(layer: Layer, kind: "custom" | "layer", data: object) {
    App.edit(kind === "layer" ? "Bàn tay: dùng lớp" : "Bàn tay của bạn", () => {
      const live = App.getLayer(layer.id) ?? layer;
      live.wb = { ...Whiteboard.cfg(live), hand: kind, [kind === "layer" ? "hl" : "ch"]: data };
    });
    Renderer.request();
  },
} satisfies Partial<CustomHandApi>;
