/*
 * Types the page search and the offline plugin for TypeScript callers.
 */
import type { Plugin } from "vite";

export function findPages(root: string): string[];
export function findWorkers(root: string): string[];
export const VERSION: string;
export const offlineFiles: Plugin;
