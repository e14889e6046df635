import { readdirSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { needBrowser } from "./lib/browser.mjs";
import { needPackages, ROOT } from "./lib/setup.mjs";

// Runs the benchmarks in bench/*.bench.ts in the browser. With arguments, runs only the files whose names contain one of
// them.

/** Number of measured runs of each benchmark. */
const MEASURED_RUNS = 7;

await needPackages();
const executablePath = needBrowser();
const wanted = process.argv.slice(2);
const files = readdirSync(join(ROOT, "bench"))
  .filter((file) => file.endsWith(".bench.ts"))
  .filter((file) => !wanted.length || wanted.some((name) => file.includes(name)));

const emptyPage = {
  name: "empty-page",
  configureServer: (server) =>
    void server.middlewares.use("/empty", (_, response) => {
      response.setHeader("content-type", "text/html");
      response.end("<!doctype html><title>Bench</title>");
    }),
};

const server = await createServer({
  configFile: join(ROOT, "vite.config.ts"),
  root: join(ROOT, "web"),
  logLevel: "warn",
  plugins: [emptyPage],
  server: { port: 0, hmr: false, fs: { allow: [ROOT] } },
});
await server.listen();
const browser = await chromium.launch({
  executablePath,
  args: ["--autoplay-policy=no-user-gesture-required", "--mute-audio"],
});

/** Runs in the page, so it can't use anything from this file. */
async function measure({ file, runs }) {
  const { default: cases } = await import(file);
  const results = [];
  for (const { name, goal, times: together = 1, prepare, run } of cases) {
    const times = [];
    for (let i = 0; i <= runs; i++) {
      await prepare?.();
      const start = performance.now();
      for (let k = 0; k < together; k++) await run();
      times.push((performance.now() - start) / together);
    }
    // The first run is left out because it is slower: the browser has not compiled the code yet.
    const sorted = times.slice(1).sort((a, b) => a - b);
    results.push({ name, median: sorted[runs >> 1], worst: sorted[runs - 1], goal });
  }
  return results;
}

const ms = (value) => (value === undefined ? "" : `${value.toFixed(value < 10 ? 2 : 0)} ms`);

try {
  const table = [];
  for (const file of files) {
    const page = await browser.newPage();
    page.on("pageerror", (error) => console.error(error));
    await page.goto(new URL("empty", server.resolvedUrls.local[0]).href);
    const path = `/@fs/${join(ROOT, "bench", file).replaceAll("\\", "/").replace(/^\//, "")}`;
    for (const { name, median, worst, goal } of await page.evaluate(measure, {
      file: path,
      runs: MEASURED_RUNS,
    })) {
      table.push({ what: name, median: ms(median), worst: ms(worst), goal: goal ? `< ${ms(goal)}` : "" });
    }
    await page.close();
  }
  console.table(table);
} finally {
  await browser.close();
  await server.close();
}
