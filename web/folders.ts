/**
 * All folders in load order. A folder may only import from itself and from earlier ones. Later ones are reached
 * through `App`.
 */
export const FOLDERS = [
  "core",
  "ui",
  "model",
  "engine",
  "shell",
  "layers",
  "tools",
  "panels",
  "exporters",
  "projects",
  "plugins",
  "guide",
];
