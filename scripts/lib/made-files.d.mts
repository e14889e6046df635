/*
 * Types the plugin as Vite's own, so that TypeScript code can import it.
 */
import type { Plugin } from "vite";

export const madeFiles: Plugin;
