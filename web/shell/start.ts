import { App } from "../core/app";
import { restoreLost } from "../core/kept";
import { OrderedList } from "../core/ordered";

/**
 * A task that runs when the interface is ready, for example to open a project. Tasks run one after another, so that
 * each knows the results of the earlier ones.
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
    // Browsers may lose settings that were stored shortly before a power cut. If some were restored from their backup
    // copies, reload the page: all modules have already read the old settings.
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

// `project:changed` is emitted right after "app:ready". The start tasks must run after both events.
App.once("app:ready", () => queueMicrotask(start));
