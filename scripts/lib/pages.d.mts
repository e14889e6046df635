import type { Plugin } from "vite";

export function findPages(root: string): string[];
export function findWorkers(root: string): string[];
export const offlineFiles: Plugin;
