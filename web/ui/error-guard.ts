import { App } from "../core/app";
import { reasonOf } from "../core/reasons";
import { plugins } from "../core/registry";
import { connect, ErrorGuard, type ErrorGuardApi } from "./error-bar";

declare module "../core/app" {
  interface Namespaces {
    ErrorGuard: ErrorGuardApi;
  }
}

declare module "../core/events" {
  interface Events {
    /** Emitted when the program shows an error that no other code has caught. */
    "app:error": { message: string };
  }
}

App.ErrorGuard = ErrorGuard;
connect(App, reasonOf);

plugins.add({
  id: "error-guard",
  name: "Bảo vệ khi lỗi — Kivrel 1.0.3",
  description: "Bắt lỗi chưa xử lý, hiện thanh «Lưu khẩn dự án (.kivrel)» / «Tải lại», không để trắng trang.",
});
