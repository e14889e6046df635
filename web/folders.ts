/** A folder imports only from itself and from folders before it; later ones are reached through `App`. */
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
