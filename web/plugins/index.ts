/** Loads all features. Each one is a folder such as `timeline/gaps`. Features can be loaded in any order. */
import.meta.glob("./*/*/index.ts", { eager: true });
