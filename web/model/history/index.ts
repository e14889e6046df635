/*
 * Fills the shared `History` object; `open` is redefined as a getter because spreading copied only
 * its value.
 */
import "./memory";
import { History, type HistoryApi } from "./api";
import { pixels } from "./pixels";
import { steps } from "./steps";
import { transactions } from "./transactions";

const members: HistoryApi = { ...steps, ...pixels, ...transactions };
Object.assign(History, members);
Object.defineProperty(History, "open", { get: () => transactions.open });
