import { CONTACT } from "../web/core/contact";
import type { OpenExternalReply } from "./bridge-types";
import type { Desktop } from "./window/api";

function webAddress(text: string): string | null {
  const url = URL.canParse(text) ? new URL(text) : null;
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
}

/** Opens a web address in the user's default browser. An empty address opens the support page. */
export async function openExternal(desktop: Desktop, address: unknown): Promise<OpenExternalReply> {
  const url = webAddress(String(address || CONTACT.url));
  if (!url) return { ok: false, error: "URL không hợp lệ" };
  try {
    await desktop.openLink(url);
    return { ok: true, url };
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}
