import { join } from "node:path";
import { serve } from "./lib/serve.mjs";
import { needBuild, needPackages, ROOT } from "./lib/setup.mjs";

needPackages();
needBuild();
const { url } = await serve(join(ROOT, "dist/web"), Number(process.env.PORT ?? 0));
console.log(`Kivrel: open ${url} in a Chromium-family browser.`);
