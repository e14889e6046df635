import { vi } from "vitest";
/** Loads the core of the program before every page test, because all modules expect it. */
import "../web/core/util";
import "../web/core/env";

/** Raises the default time limit of `waitFor`, because a busy computer may be slow. */
const { waitFor } = vi;
vi.waitFor = (check, options = {}) =>
  waitFor(check, typeof options === "number" ? options : { timeout: 60_000, ...options });
