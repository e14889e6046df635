/** The installation guide. It is shown inside the editor or as a page of its own. */
import { CONTACT } from "../core/contact";

for (const link of document.querySelectorAll<HTMLAnchorElement>("a[data-support]")) {
  link.href = CONTACT.url;
  if (!link.textContent) link.textContent = `Nhắn Zalo hỗ trợ: ${CONTACT.phone}`;
}
for (const place of document.querySelectorAll("[data-support-address]")) place.textContent = CONTACT.url;

document.getElementById("in")?.addEventListener("click", () => window.print());

/** Returns the support functions of the surrounding editor, if there is one. */
function supportAround() {
  try {
    return window.parent === window ? undefined : window.parent.App.Support;
  } catch {
    // The surrounding page may belong to another website, which forbids access.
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
