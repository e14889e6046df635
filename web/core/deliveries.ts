import { type Ordered, OrderedList } from "./ordered";

/** How a finished file reached the user, and its final name. */
export interface Delivery {
  via: "download" | "share";
  name: string;
}

/** Returns the end of a message about a delivered file, which tells where the file is. */
export const placeText = ({ via }: Delivery): string =>
  via === "download" ? " — tệp nằm trong thư mục Tải xuống" : "";

/**
 * Gives a finished file to the user. Resolves with null if the user refused it, so the file counts as not saved.
 * Rejects on failure.
 */
export type HandOver = (blob: Blob, name: string) => Promise<Delivery | null>;

export interface DeliveryMethod extends Ordered {
  /** Delivers the file, or passes it on with `next`, possibly under another name. */
  deliver(blob: Blob, name: string, next: HandOver): Promise<Delivery | null>;
}

/**
 * Ways to give files to the user, such as a download or the share menu. The first one may pass a file on to the next.
 */
export const deliveries = new OrderedList<DeliveryMethod>("Giao tệp");

/**
 * Milliseconds until the object URL of a download is revoked. The browser must have begun to read the file by then.
 */
const REVOKE_DELAY_MS = 4000;

/** Starts a normal download. Browsers don't report whether the user kept the file. */
async function byBrowser(blob: Blob, name: string): Promise<Delivery> {
  const href = URL.createObjectURL(blob);
  const link = Object.assign(document.createElement("a"), { href, download: name, hidden: true });
  document.body.append(link);
  link.click();
  setTimeout(() => {
    link.remove();
    URL.revokeObjectURL(href);
  }, REVOKE_DELAY_MS);
  return { via: "download", name };
}

deliveries.add({
  id: "desktop",
  order: 50,
  async deliver(blob, name, next) {
    const written = await globalThis.svlNative?.download?.(name, blob);
    return written ? { via: "download", name: written } : next(blob, name);
  },
});

/**
 * Gives a finished file to the user, for example as a download. Each method in `deliveries` either delivers the file
 * or passes it on to the next method. If none of them delivers it, the browser downloads it.
 */
export const handOver: HandOver = (blob, name) => {
  const methods = deliveries.sorted();
  const deliverFrom =
    (index: number): HandOver =>
    (file, fileName) =>
      methods[index]?.deliver(file, fileName, deliverFrom(index + 1)) ?? byBrowser(file, fileName);
  return deliverFrom(0)(blob, name);
};
