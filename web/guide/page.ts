/** The installation guide. It is shown inside the editor or as a page of its own. */
import { CONTACT } from "../core/contact";

for (const link of document.querySelectorAll<HTMLAnchorElement>("a[data-support]")) {
  link.href = CONTACT.url;
  if (!link.textContent) link.textContent = `Nhắn Zalo hỗ trợ: ${CONTACT.phone}`;
}
for (const place of document.querySelectorAll("[data-support-address]")) place.textContent = CONTACT.url;

document.getElementById("in")?.addEventListener("click", () => window.print());

/**
 * Returns the editor's functions for contacting the support. Returns undefined if this guide isn't shown inside the
 * editor, but as a page of its own.
 */
function supportOfEditor() {
  try {
    return window.parent === window ? undefined : window.parent.App.Support;
  } catch {
    // If another website shows this guide, the browser forbids access to that website's window.
    return undefined;
  }
}

document.addEventListener("click", (event) => {
  const link = (event.target as Element).closest("a");
  const address = link?.getAttribute("href") ?? "";
  const support = supportOfEditor();
  if (address.startsWith("#")) {
    const section = document.getElementById(address.slice(1));
    if (!section) return;
    event.preventDefault();
    section.scrollIntoView({ behavior: "smooth", block: "start" });
  } else if (link?.hasAttribute("data-support") && support) {
    event.preventDefault();
    void support.open();
  }
});
