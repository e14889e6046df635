import { type Ordered, OrderedList } from "./ordered";

/** How a finished file reached the user, and under which name. */
export interface Delivery {
  via: "download" | "share";
  name: string;
}

/** Null when the user turned the file down: it then counts as not saved. A failure reaches the caller. */
export type HandOver = (blob: Blob, name: string) => Promise<Delivery | null>;

export interface DeliveryWay extends Ordered {
  /** Takes the file, or hands it on with `next`, under another name where the user wants one. */
  deliver(blob: Blob, name: string, next: HandOver): Promise<Delivery | null>;
}

/** On what ways files reach the user, the first one first. */
export const deliveries = new OrderedList<DeliveryWay>("Giao tệp");

/** Long enough for the browser to begin reading. */
const KEPT = 4000;

/** What becomes of a download, the browser never tells. */
async function byBrowser(blob: Blob, name: string): Promise<Delivery> {
  const href = URL.createObjectURL(blob);
  const link = Object.assign(document.createElement("a"), { href, download: name, hidden: true });
  document.body.append(link);
  link.click();
  setTimeout(() => {
    link.remove();
    URL.revokeObjectURL(href);
  }, KEPT);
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

/** Hands a finished file to the user. */
export const handOver: HandOver = (blob, name) => {
  const ways = deliveries.sorted();
  const from =
    (index: number): HandOver =>
    (file, called) =>
      ways[index]?.deliver(file, called, from(index + 1)) ?? byBrowser(file, called);
  return from(0)(blob, name);
};
