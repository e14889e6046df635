/*
 * Waits for needPackages before it starts the build; a failure in either ends the script.
 */
import { build, needPackages } from "./lib/setup.mjs";

await needPackages();
await build();
