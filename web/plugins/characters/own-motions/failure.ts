import { reasonOf } from "../../../core/reasons";
import { UI } from "../../../ui/api";

/** Awaits work that a button has started. A failure is shown to the user, and the result is null. */
export async function orShowError<T>(
  work: Promise<T>,
  failed = "Không lưu được chuyển động",
): Promise<T | null> {
  try {
    return await work;
  } catch (error) {
    console.error("[Chuyển động]", error);
    UI.toast(`${failed}: ${reasonOf(error)}`, "error");
    return null;
  }
}
