import "../ui/api";
import "./docks/api";
import "./export/api";
import "./files/api";
import "./keyboard/api";

declare module "../ui/api" {
  interface UIApi {
    /** Builds menubar, toolbar and docks. */
    build(): void;
    compDialog(): void;
  }
}

declare module "../core/events" {
  interface Events {
    "layout:changed": undefined;
    "panel:shown": { id: string };
    "viewerlock:changed": { on: boolean };
    "timefmt:changed": string;
  }
}
