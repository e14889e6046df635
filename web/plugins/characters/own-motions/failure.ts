import { reasonOf } from "../../../core/reasons";
import { UI } from "../../../ui/api";

/** For what a button starts: a failure is told there, and nothing answers. */
export async function orSay<T>(work: Promise<T>, failed = "Không lưu được chuyển động"): Promise<T | null> {
  try {
    return await work;
  } catch (error) {
    console.error("[Chuyển động]", error);
    UI.toast(`${failed}: ${reasonOf(error)}`, "error");
    return null;
  }
}
