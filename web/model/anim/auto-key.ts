import { App } from "../../core/app";

/**
 * Runs `work` with automatic keyframing turned off. Use this for values that are computed from others: they should
 * only get keyframes if they have some already.
 */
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
