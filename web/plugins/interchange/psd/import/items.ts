import type { Psd } from "ag-psd";
import { App } from "../../../../core/app";
import type { MediaItem } from "../../../../core/records";
import { releaseAddress } from "../../../../engine/media/address";
import { type ImportOptions, Media } from "../../../../engine/media/api";
import type { PsdLayerMeta } from "../../../../model/media-item";
import { Project } from "../../../../model/project/api";
import type { PsdImportOptions } from "../../psd-api";
import { compositeOf, pixelsOf } from "./pixels";
import type { Picture } from "./read";

interface Job {
  name: string;
  psd: PsdLayerMeta;
  pixels(): Promise<HTMLCanvasElement | undefined>;
}

/** A document whose media are all missing comes back into its group; beside a present one it gets a number. */
export function groupFor(fileName: string): string {
  const items = Media.list();
  if (!items.some(({ group, missing }) => group === fileName && !missing)) return fileName;
  for (let n = 2; ; n++) {
    const group = `${fileName} (${n})`;
    if (!items.some((item) => item.group === group)) return group;
  }
}

export function jobsFor(
  psd: Psd,
  pictures: readonly Picture[],
  { mode, keepHidden }: Pick<PsdImportOptions, "mode" | "keepHidden">,
  composite: boolean,
): Job[] {
  const size = { psdW: psd.width, psdH: psd.height };
  const whole = { flat: true, layerName: "PSD gộp", left: 0, top: 0, opacity: 1, hidden: false };
  const used = mode === "flat" ? [] : pictures.filter(({ hidden }) => keepHidden || !hidden);
  const layers = used.map(({ name, left, top, opacity, hidden, node }) => ({
    name,
    psd: { layerName: name, left, top, opacity, hidden },
    pixels: () => pixelsOf(node),
  }));
  const first = { name: "(Ảnh gộp)", psd: whole, pixels: () => compositeOf(psd) };
  const all = mode !== "layers" && composite ? [first, ...layers] : layers;
  return all.map((job, order) => ({ ...job, psd: { ...job.psd, order, ...size } }));
}

async function pngOf(canvas: HTMLCanvasElement, name: string): Promise<File> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
  if (!blob) throw new Error(`không tạo được ảnh của lớp ${name}`);
  return new File([blob], `${name.replace(/[\\/:*?"<>|]/g, "_")}.png`, { type: "image/png" });
}

interface Made {
  items: MediaItem[];
  relinked: MediaItem[];
}

function store(group: string, job: Job, file: File, canvas: HTMLCanvasElement, made: Made): void {
  const name = `${group}/${job.name}`;
  const lost = Media.list().find((item) => item.missing && item.name === name && item.group === group);
  const { width, height } = canvas;
  if (lost) releaseAddress(lost);
  const item: MediaItem = Object.assign(lost ?? { id: `m${++Media._n}` }, {
    name,
    kind: "image" as const,
    file,
    size: file.size,
    url: URL.createObjectURL(file),
    missing: false,
    width,
    height,
    duration: 0,
    group,
    srcKind: "psd",
    psd: job.psd,
    thumb: Media._thumb(canvas, width, height),
  });
  Media.items.set(item.id, item);
  made.items.push(item);
  if (lost) made.relinked.push(item);
}

/** Makes a picture in the media library of each job, one after the other; the page gets its turn in between. */
export async function makeItems(
  group: string,
  jobs: readonly Job[],
  { signal, step }: Pick<ImportOptions, "signal" | "step"> = {},
): Promise<Made> {
  const made: Made = { items: [], relinked: [] };
  const { items } = Media;
  for (const [i, job] of jobs.entries()) {
    step?.(`lớp ${i + 1} / ${jobs.length}`, i / jobs.length);
    await new Promise((resolve) => setTimeout(resolve));
    const canvas = await job.pixels();
    const file = canvas && (await pngOf(canvas, `${group}/${job.name}`));
    if (items !== Media.items) throw new Error("dự án đã được thay bằng dự án khác");
    if (signal?.aborted) break;
    if (file) store(group, job, file, canvas, made);
  }
  for (const { id } of made.relinked) {
    App.emit("media:replaced", { id });
    Project.reinitMedia(id);
  }
  App.markDirty(true);
  App.emit("media:changed");
  return made;
}
