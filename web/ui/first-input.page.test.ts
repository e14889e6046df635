import { expect, test } from "vitest";
import { util } from "../core/util";
import { firstInput } from "./first-input";

test("watchers see input in their order before everybody, may change it, and stop it for all", () => {
  const seen: string[] = [];
  const button = util.h("button");
  document.body.append(button);
  const onPage = (event: Event) => void seen.push(`page ${(event as MouseEvent).shiftKey}`);
  window.addEventListener("click", onPage, true);
  const removals = [
    firstInput.add({ id: "late", order: 20, events: ["click"], see: () => void seen.push("late") }),
    firstInput.add({
      id: "early",
      order: 10,
      events: ["click", "keydown"],
      see(event) {
        seen.push("early");
        Object.defineProperty(event, "shiftKey", { value: true });
        if (event.type === "keydown") event.stopPropagation();
      },
    }),
  ];
  button.click();
  expect(seen.splice(0)).toEqual(["early", "late", "page true"]);
  window.addEventListener("keydown", onPage, true);
  button.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true }));
  expect(seen).toEqual(["early"]);
  for (const remove of removals) remove();
  window.removeEventListener("click", onPage, true);
  window.removeEventListener("keydown", onPage, true);
});
