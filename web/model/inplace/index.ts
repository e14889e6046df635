import { App } from "../../core/app";
import { Inplace, type InplaceApi } from "./api";
import { chains } from "./chain";
import { context } from "./context";
import { entering } from "./enter";

const members: Omit<InplaceApi, "st" | "MAXD"> = { ...chains, ...context, ...entering };
Object.assign(Inplace, members);

// `bump` clears the cached transform between a nested composition and the outer one. Other modules may use the
// transform as soon as they receive one of these events, so `bump` must be the first listener.
for (const event of ["project:changed", "comp:changed", "time:changed", "comps:changed"]) {
  App.on(event, Inplace.bump);
}
