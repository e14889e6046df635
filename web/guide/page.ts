/** The installation guide, in a frame of the editor or opened by itself. */
import { CONTACT } from "../core/contact";

for (const link of document.querySelectorAll<HTMLAnchorElement>("a[data-support]")) {
  link.href = CONTACT.url;
  if (!link.textContent) link.textContent = `Nhắn Zalo hỗ trợ: ${CONTACT.phone}`;
}
for (const place of document.querySelectorAll("[data-support-address]")) place.textContent = CONTACT.url;

document.getElementById("in")?.addEventListener("click", () => window.print());

/** The service of the editor whose frame this is. */
function supportAround() {
  try {
    return window.parent === window ? undefined : window.parent.App.Support;
  } catch {
    // Around the frame is another page, perhaps from elsewhere.
    return undefined;
  }
}

document.addEventListener("click", (event) => {
  const link = (event.target as Element).closest("a");
  const address = link?.getAttribute("href") ?? "";
  const support = supportAround();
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
