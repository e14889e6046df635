import type { Plugin } from "vite";

export function findPages(root: string): string[];
export const offlineFiles: Plugin;
