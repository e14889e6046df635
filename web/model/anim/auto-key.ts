import { App } from "../../core/app";

/** For values that only follow from others: they key nothing that was not keyed before. */
export function withoutAutoKey<T>(work: () => T): T {
  const { state } = App;
  const { autoKey } = state;
  state.autoKey = false;
  try {
    return work();
  } finally {
    state.autoKey = autoKey;
  }
}
