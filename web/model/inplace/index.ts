import { App } from "../../core/app";
import { Inplace, type InplaceApi } from "./api";
import { chains } from "./chain";
import { context } from "./context";
import { entering } from "./enter";

const members: Omit<InplaceApi, "st" | "MAXD"> = { ...chains, ...context, ...entering };
Object.assign(Inplace, members);

// Listen before other modules do, because they may draw at once and need the new transform.
for (const event of ["project:changed", "comp:changed", "time:changed", "comps:changed"]) {
  App.on(event, Inplace.bump);
}
