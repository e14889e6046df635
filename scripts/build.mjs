import { build, needPackages } from "./lib/setup.mjs";

needPackages();
build();
