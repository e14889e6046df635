import { isEndlessInWorker } from "../file-checks";
import { isEndless } from "./effort";

/** Files up to this size (in bytes) are checked in the page, because starting a worker takes longer. */
const MAX_SIZE_IN_PAGE = 262_144;

/**
 * Whether the file is a drawing of shapes (SVG) with so many nested shapes that the page would stay blocked. Nobody can
 * stop a browser that is drawing such a file, so ask this before it gets the file.
 */
export async function isEndlessPicture(file: Blob | undefined, type = file?.type): Promise<boolean> {
  if (!file || !type?.toLowerCase().includes("svg")) return false;
  try {
    const answer = file.size > MAX_SIZE_IN_PAGE ? await isEndlessInWorker(file) : undefined;
    return answer ?? isEndless(new Uint8Array(await file.arrayBuffer()));
  } catch {
    // The file can't be read. So the browser can't draw it, and it can't block the page.
    return false;
  }
}

export const ENDLESS_PICTURE = "có quá nhiều hình lồng nhau, hãy xuất nó thành PNG";
