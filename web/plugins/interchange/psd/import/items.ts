/*
 * Turns the pictures of a PSD document into image media items. Each picture becomes a job that
 * pairs the metadata for later placement with the source to decode, and the decoded results are
 * stored under a group name. An item whose file is missing is filled again if its name and group
 * match, so the group name must be settled first.
 */
import type { Psd } from "ag-psd";
import { App } from "../../../../core/app";
import type { MediaItem } from "../../../../core/records";
import { isSameName } from "../../../../core/text";
import { releaseAddress } from "../../../../engine/media/address";
import { type ImportOptions, Media } from "../../../../engine/media/api";
import type { PsdLayerMeta } from "../../../../model/media-item";
import { Project } from "../../../../model/project/api";
import type { PsdImportOptions } from "../../psd-api";
import type { Decoded, DecodeRequest } from "./decode-worker";
import { neededProfile } from "./profile";
import type { Picture } from "./read";

const INDEXED = 2;

interface Job {
  name: string;
  psd: PsdLayerMeta;
  source: DecodeRequest;
}

/**
 * Returns the name of the media group for an imported document. If all files of an existing group with this name are
 * missing, the document replaces them. Otherwise the new group's name gets a number.
 */
export function groupFor(fileName: string): string {
  const items = Media.list();
  // If `a.psd` has a file present, the result is `a.psd (2)`, or `a.psd (3)` if that name is used
  // too. Numbered names count as taken even if their files are missing.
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
  const profile = neededProfile(psd.imageResources?.iccProfile);
  const palette = psd.colorMode === INDEXED ? psd.palette : undefined;
  // `layer` keeps `node`, `cuts` and `strength`, which are worked into the pixels. Opacity and
  // visibility go into the metadata instead and are set on the clip when it is placed.
  const layers = used.map(({ name, left, top, opacity, hidden, ...layer }) => ({
    name,
    psd: { layerName: name, left, top, opacity, hidden },
    source: { layer, palette, profile },
  }));
  const first = { name: "(Ảnh gộp)", psd: whole, source: { document: psd, profile } };
  const all = mode !== "layers" && composite ? [first, ...layers] : layers;
  // The order counts up from the bottom, after unwanted hidden pictures are dropped. The composite
  // comes first, so it gets 0 and lies beneath the layers.
  return all.map((job, order) => ({ ...job, psd: { ...job.psd, order, ...size } }));
}

const fileNameOf = (name: string): string => `${name.replace(/[\\/:*?"<>|]/g, "_")}.png`;

const painted = new WeakMap<MediaItem, Decoded["painted"]>();

/** Returns the bounding box of the painted pixels of a picture that was imported in this session. */
export const paintedIn = (item: MediaItem): Decoded["painted"] | undefined => painted.get(item);

interface Made {
  items: MediaItem[];
  relinked: MediaItem[];
}

function store(group: string, job: Job, decoded: Decoded, made: Made): void {
  const { file: png, width, height, preview } = decoded;
  const name = `${group}/${job.name}`;
  const file = new File([png], fileNameOf(name), { type: "image/png" });
  const lost = Media.list().find(
    (item) => item.missing && isSameName(item.name, name) && isSameName(item.group, group),
  );
  if (lost) releaseAddress(lost);
  // A relinked item keeps its object and `id`, so layers that refer to it by `mediaId` still find
  // it. Setting `missing` to false also stops a later job from taking the same item.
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
    thumb: Media._thumb(preview, preview.width, preview.height),
  });
  preview.close();
  Media.items.set(item.id, item);
  painted.set(item, decoded.painted);
  made.items.push(item);
  if (lost) made.relinked.push(item);
}

/**
 * Creates a media item for each picture of the imported PSD document. Each job describes one picture: its name, its
 * place in the document, and the pixels to decode.
 */
export async function makeItems(
  group: string,
  jobs: readonly Job[],
  { signal, step }: Pick<ImportOptions, "signal" | "step"> = {},
): Promise<Made> {
  const { decodeAll } = await import("./decode");
  const made: Made = { items: [], relinked: [] };
  // Kept to notice that the project was replaced during decoding: `Media.items` is then a
  // different object, and nothing more may be stored.
  const { items } = Media;
  let finishedCount = 0;
  step?.(`lớp 1 / ${jobs.length}`, 0);
  for await (const decoded of decodeAll(jobs.map(({ source }) => source))) {
    if (items !== Media.items) throw new Error("dự án đã được thay bằng dự án khác");
    if (signal?.aborted) break;
    // Results must arrive in job order, one for each job, since the counter is also the index. An
    // empty result gives no item but still counts.
    if (decoded) store(group, jobs[finishedCount]!, decoded, made);
    finishedCount++;
    step?.(`lớp ${Math.min(finishedCount + 1, jobs.length)} / ${jobs.length}`, finishedCount / jobs.length);
  }
  // Runs after an abort too, because items stored before it stay in the project.
  for (const { id } of made.relinked) {
    App.emit("media:replaced", { id });
    Project.reinitMedia(id);
  }
  App.markDirty(true);
  App.emit("media:changed");
  return made;
}
