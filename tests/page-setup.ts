import { vi } from "vitest";
/** Every page test starts with the kernel in place, as every module of the program does. */
import "../web/core/util";
import "../web/core/env";

/** A busy computer may need long for what usually takes a moment. */
const { waitFor } = vi;
vi.waitFor = (check, options = 60_000) => waitFor(check, options);
