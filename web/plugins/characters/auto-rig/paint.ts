import { MAX_REGION_SIDE_PX, paintedRegion, type Region } from "../../../core/painted-region";
import type { MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { startJob } from "../../../ui/job";
import type { CharRigApi } from "../auto-rig-api";
import { naming } from "./names";

/** Number of pictures to decode at the same time. Each takes a CPU core and memory for the full picture. */
const MAX_PARALLEL_DECODES = 4;

/** Painted pixels of a picture. For layers that aren't body parts, only the bounding box of the pixels is known. */
export type Painted = Region | Pick<Region, "painted">;

/** Painted area of each picture file of the layers that were analysed last; null if the picture is empty. */
let paintedAreas = new Map<Blob, Painted | null>();

async function analyse({ kind, file, width, height }: MediaItem): Promise<[Blob, Painted | null][]> {
  if (kind !== "image" || !file || !width || !height) return [];
  const earlierResult = paintedAreas.get(file);
  // An earlier result can be used again if it contains the picture's pixels (`image`). If it has only their bounding
  // box, the picture is decoded now.
  if (earlierResult === null || (earlierResult && "image" in earlierResult)) return [[file, earlierResult]];
  const scale = Math.min(1, MAX_REGION_SIDE_PX / Math.max(width, height));
  const size = { resizeWidth: Math.ceil(width * scale), resizeHeight: Math.ceil(height * scale) };
  // `createImageBitmap` can't decode SVG files. They are drawn and analysed later, when the character is rigged.
  const bitmap = await createImageBitmap(file, scale < 1 ? size : {}).catch(() => null);
  if (!bitmap) return [];
  const region = paintedRegion((pen) => pen.drawImage(bitmap, 0, 0, width, height), width, height);
  bitmap.close();
  return [[file, region]];
}

/**
 * Returns the painted area of a medium; null if nothing is painted, undefined if the medium hasn't been analysed yet.
 */
export const paintedAreaOfMedium = (mediaId: string | undefined): Painted | null | undefined => {
  const file = Media.get(mediaId)?.file;
  return file ? paintedAreas.get(file) : undefined;
};

type StudiedLayer = Parameters<CharRigApi["study"]>[0][number];

/**
 * Returns a layer's picture file and its painted area, if this area is known without decoding the picture. They are
 * wrapped in a list, which is empty if the picture must be decoded.
 *
 * Body parts must always be decoded, because their exact outline is needed to find their joints.
 */
function areaWithoutDecoding({ name, data, painted }: StudiedLayer): [Blob, Painted | null][] {
  const file = Media.get(data.mediaId)?.file;
  return !file || painted === undefined || naming.parseName(name).part
    ? []
    : [[file, painted && { painted }]];
}

export const studying = {
  async study(layers) {
    // If no layer is named like a body part, there is no character to rig and nothing to decode. Otherwise all layers
    // are needed: a hat, for example, gets attached to the head on which it lies.
    const wanted = layers.some(({ name }) => naming.partKey(name)) ? layers : [];
    const found = wanted.flatMap(areaWithoutDecoding);
    const unknown = wanted
      .filter((layer) => !areaWithoutDecoding(layer).length)
      .flatMap(({ data }) => Media.get(data.mediaId) ?? []);
    const job = startJob("Đang xem hình các bộ phận");
    for (let i = 0; i < unknown.length; i += MAX_PARALLEL_DECODES) {
      job.step(`${i + 1} / ${unknown.length}`, i / unknown.length);
      const seen = unknown.slice(i, i + MAX_PARALLEL_DECODES).map((item) => analyse(item).catch(() => []));
      found.push(...(await Promise.all(seen)).flat());
    }
    job.close();
    paintedAreas = new Map(found);
  },
} satisfies Partial<CharRigApi>;
