/*
 * Joins the contact details with the functions from `link` and `guide` into one object, publishes
 * it as `App.Support`, and offers the guide and the chat in the help menu.
 */
import { App } from "../../../core/app";
import { CONTACT } from "../../../core/contact";
import { commands, plugins } from "../../../core/registry";
import type { SupportApi } from "../../../shell/api";
import { guide } from "./guide";
import { button, open } from "./link";
import "../support-api";

const label = `Nhắn Zalo hỗ trợ: ${CONTACT.phone}`;

export const Support: SupportApi = {
  ...CONTACT,
  label,
  guideUrl: "guide/huong-dan-cai-dat.html",
  open,
  button,
  guide,
};
// `open`, `button` and `guide` read their data from here, so this must be set before one of them
// is called.
App.Support = Support;

commands.add({
  id: "help.install",
  label: "Hướng dẫn cài đặt & sao lưu",
  category: "Trợ giúp",
  menu: ["help", 6],
  run: () => void Support.guide(),
});
commands.add({
  id: "help.support",
  label,
  category: "Trợ giúp",
  menu: ["help", 7],
  run: () => void Support.open(),
});

plugins.add({
  id: "support",
  name: `Hỗ trợ Zalo + Hướng dẫn cài đặt (Kivrel ${App.version})`,
  description: `Nút Nhắn Zalo hỗ trợ: ${CONTACT.phone} và trang hướng dẫn cài đặt tiếng Việt.`,
});
