import { App } from "../app";
import { blur } from "./blur";
import { color } from "./color";
import { dom } from "./dom";
import { time } from "./time";
import { values } from "./values";

/** Shared helper functions. Plugins may replace members, so always call them as `util.name()`. */
export const util = { ...time, ...values, ...color, ...blur, ...dom };

export type UtilApi = typeof util;

declare module "../app" {
  interface Namespaces {
    util: UtilApi;
  }
}

App.util = util;
