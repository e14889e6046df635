import { MAX_REGION_SIDE_PX, paintedRegion, type Region } from "../../../core/painted-region";
import type { MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { startJob } from "../../../ui/job";
import type { CharRigApi } from "../auto-rig-api";
import { naming } from "./names";

/** Decoding takes a core each, and memory for the whole sheet. */
const AT_ONCE = 4;

/** What is painted of a picture; of what is no part only the place counts. */
export type Painted = Region | Pick<Region, "painted">;

/** The pictures that were studied last. */
let studied = new Map<Blob, Painted | null>();

async function see({ kind, file, width, height }: MediaItem): Promise<[Blob, Painted | null][]> {
  if (kind !== "image" || !file || !width || !height) return [];
  const known = studied.get(file);
  // Its layer may have become a part since.
  if (known === null || (known && "image" in known)) return [[file, known]];
  const scale = Math.min(1, MAX_REGION_SIDE_PX / Math.max(width, height));
  const size = { resizeWidth: Math.ceil(width * scale), resizeHeight: Math.ceil(height * scale) };
  // Drawings made of lines are only understood by elements: those are looked at when their turn comes.
  const bitmap = await createImageBitmap(file, scale < 1 ? size : {}).catch(() => null);
  if (!bitmap) return [];
  const region = paintedRegion((pen) => pen.drawImage(bitmap, 0, 0, width, height), width, height);
  bitmap.close();
  return [[file, region]];
}

/** What is painted of a medium; undefined when that is not known yet. */
export const seenOf = (mediaId: string | undefined): Painted | null | undefined => {
  const file = Media.get(mediaId)?.file;
  return file ? studied.get(file) : undefined;
};

type Studied = Parameters<CharRigApi["study"]>[0][number];

/** What need not be looked at. */
function known({ name, data, painted }: Studied): [Blob, Painted | null][] {
  const file = Media.get(data.mediaId)?.file;
  return !file || painted === undefined || naming.parseName(name).part
    ? []
    : [[file, painted && { painted }]];
}

export const studying = {
  async study(layers) {
    // Whatever lies on a part goes along with it.
    const wanted = layers.some(({ name }) => naming.partKey(name)) ? layers : [];
    const found = wanted.flatMap(known);
    const unknown = wanted
      .filter((layer) => !known(layer).length)
      .flatMap(({ data }) => Media.get(data.mediaId) ?? []);
    const job = startJob("Đang xem hình các bộ phận");
    for (let i = 0; i < unknown.length; i += AT_ONCE) {
      job.step(`${i + 1} / ${unknown.length}`, i / unknown.length);
      const seen = unknown.slice(i, i + AT_ONCE).map((item) => see(item).catch(() => []));
      found.push(...(await Promise.all(seen)).flat());
    }
    job.close();
    studied = new Map(found);
  },
} satisfies Partial<CharRigApi>;
