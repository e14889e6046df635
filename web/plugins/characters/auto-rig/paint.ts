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

/** Results of the last call of `study`, by picture file. A result is null if the picture is empty. */
let studied = new Map<Blob, Painted | null>();

async function analyse({ kind, file, width, height }: MediaItem): Promise<[Blob, Painted | null][]> {
  if (kind !== "image" || !file || !width || !height) return [];
  const known = studied.get(file);
  // A known bounding box isn't enough if the layer was renamed to a body part since. For body parts, the pixels
  // themselves are needed.
  if (known === null || (known && "image" in known)) return [[file, known]];
  const scale = Math.min(1, MAX_REGION_SIDE_PX / Math.max(width, height));
  const size = { resizeWidth: Math.ceil(width * scale), resizeHeight: Math.ceil(height * scale) };
  // `createImageBitmap` can't decode SVG files. They are analysed later, when the plan needs them.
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
  return file ? studied.get(file) : undefined;
};

type Studied = Parameters<CharRigApi["study"]>[0][number];

/**
 * Returns the result for a picture that needn't be decoded: the caller knows its bounding box, and the layer isn't a
 * body part.
 */
function knownResult({ name, data, painted }: Studied): [Blob, Painted | null][] {
  const file = Media.get(data.mediaId)?.file;
  return !file || painted === undefined || naming.parseName(name).part
    ? []
    : [[file, painted && { painted }]];
}

export const studying = {
  async study(layers) {
    // Other layers are decoded too, since they may lie on a body part and get attached to it. Without any body part
    // there is nothing to rig.
    const wanted = layers.some(({ name }) => naming.partKey(name)) ? layers : [];
    const found = wanted.flatMap(knownResult);
    const unknown = wanted
      .filter((layer) => !knownResult(layer).length)
      .flatMap(({ data }) => Media.get(data.mediaId) ?? []);
    const job = startJob("Đang xem hình các bộ phận");
    for (let i = 0; i < unknown.length; i += MAX_PARALLEL_DECODES) {
      job.step(`${i + 1} / ${unknown.length}`, i / unknown.length);
      const seen = unknown.slice(i, i + MAX_PARALLEL_DECODES).map((item) => analyse(item).catch(() => []));
      found.push(...(await Promise.all(seen)).flat());
    }
    job.close();
    studied = new Map(found);
  },
} satisfies Partial<CharRigApi>;
