import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { findBrowser } from "./scripts/lib/browser.mjs";
import { optimizeDeps } from "./vite.config.ts";

const executablePath = findBrowser();

/**
 * A busy computer may need long for what usually takes a moment: only what never comes fails. Unattended runs try a
 * failed test again, because real browsers, decoders and windows stumble now and then.
 */
const patience = {
  testTimeout: 180_000,
  hookTimeout: 180_000,
  retry: process.env.CI ? 2 : 0,
  expect: { poll: { timeout: 60_000 } },
};

/** Pure modules are tested in Node, everything that touches the page in the browser found on the machine,
 *  whole walk-throughs (tests/) by a driver that opens the built program from outside. */
export default defineConfig({
  test: {
    // Vitest reads this only here, and not from the project whose browser it waits for.
    browser: { connectTimeout: 300_000 },
    projects: [
      {
        test: {
          ...patience,
          name: "node",
          environment: "node",
          include: ["{web,main,scripts}/**/*.test.ts"],
          exclude: ["**/*.page.test.ts", "**/node_modules/**"],
        },
      },
      {
        optimizeDeps,
        test: {
          ...patience,
          name: "page",
          include: ["web/**/*.page.test.ts"],
          setupFiles: ["./tests/page-setup.ts"],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: {
                executablePath,
                args: ["--autoplay-policy=no-user-gesture-required", "--mute-audio"],
              },
            }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        test: {
          ...patience,
          name: "walk",
          environment: "node",
          include: ["tests/**/*.walk.ts"],
          testTimeout: 300_000,
          hookTimeout: 300_000,
          fileParallelism: true,
          maxWorkers: 3,
          // After the others, which use as many workers as there are cores.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
