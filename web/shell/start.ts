import { App } from "../core/app";
import { restoreLost } from "../core/kept";
import { OrderedList } from "../core/ordered";

/**
 * What shows or opens something by itself once the interface stands. The steps run one after the other, so
 * that each finds what the earlier ones have decided.
 */
export interface StartStep {
  id: string;
  order: number;
  run(): Promise<unknown> | void;
}

export const startSteps = new OrderedList<StartStep>("Khởi động");

startSteps.add({
  id: "given-back",
  order: 0,
  async run() {
    // Every part of the program has read its values by now.
    if (navigator.webdriver || !(await restoreLost())) return;
    location.reload();
    await new Promise(() => {});
  },
});

async function start(): Promise<void> {
  for (const step of startSteps.sorted()) {
    try {
      await step.run();
    } catch (error) {
      console.error(`[Khởi động ${step.id}]`, error);
    }
  }
}

// The new project is announced right after the interface; the steps come after both.
App.once("app:ready", () => queueMicrotask(start));
