import { App } from "../../../../core/app";
import type { CompData } from "../../../../core/records";
import { FrameStep } from "../../../../engine/frame-step/api";
import { Engine } from "../../../../engine/playback/api";
import { breather } from "../../../../exporters/video/keep-alive";
import { Project } from "../../../../model/project/api";
import type { AEBuildOptions, AEBuildResult, AEComp, AEModel } from "../../after-effects-api";
import { AEJsx } from "../../after-effects-api";
import { safeFile } from "../package/names";
import { readMe } from "../package/read-me";
import { finishPuppets } from "../special/puppet";
import { finishSwitches } from "../special/switches";
import { hexRGB, num } from "../values";
import { Build, LayerJob } from "./build-state";
import { buildLayer } from "./layer";
import { finishMattes } from "./mattes";

/** Progress of the whole export (0 to 1) when all layers have been read. */
const READING_ENDS_AT = 0.8;
const SCRIPT_STARTS_AT = 0.96;

function compOf({ comp }: CompData, place: number): AEComp {
  return {
    id: comp.id,
    name: comp.name || `Comp ${place}`,
    w: Math.round(num(comp.width, 1920)),
    h: Math.round(num(comp.height, 1080)),
    fps: num(comp.fps, 30),
    dur: num(comp.duration, 1),
    bg: hexRGB(comp.bg),
    layers: [],
    shyHide: Boolean(comp.shyHide),
  };
}

async function readComps(build: Build): Promise<AEComp[]> {
  const all = Project.allComps();
  const breathe = breather();
  const comps: AEComp[] = [];
  for (const [i, data] of all.entries()) {
    const comp = compOf(data, i + 1);
    comps.push(comp);
    for (const [k, layer] of data.layers.entries()) {
      build.checkCancel();
      const part = (i + k / Math.max(1, data.layers.length)) / all.length;
      build.progress(part * READING_ENDS_AT, `Đang đọc lớp: ${layer.name}`);
      await breathe();
      // Layers far from the playhead may never have been shown, so their pictures may still be loading.
      await FrameStep.whenReady([layer], build.signal);
      const job = new LayerJob(build, data, layer);
      const record = await buildLayer(job);
      if (!record) continue;
      comp.layers.push(record);
      if (record.matte) build.matted.push({ job, record, list: comp.layers });
    }
  }
  return comps;
}

function result(build: Build, model: AEModel): AEBuildResult {
  const name = safeFile(model.projectName);
  const [folder, jsxName] = [`${name}_AE`, `import_${name}.jsx`];
  const jsx = AEJsx.generate(model);
  const { files, puppetFrames, drawings } = build.package;
  return {
    model,
    jsx,
    jsxName,
    files: [
      { path: jsxName, text: jsx },
      { path: "DOC_TOI_DAY.txt", text: readMe(model.version, folder, jsxName) },
      ...files,
    ],
    warnings: model.warnings,
    folder,
    stats: {
      comps: model.comps.length,
      mediaFiles: files.length,
      puppetFrames,
      drawings,
      bakedProps: build.bakedProps,
    },
  };
}

function rootComp(): CompData & { id: string } {
  const all = Project.allComps();
  return all.find(({ id }) => id === App.project.rootId) ?? all[0]!;
}

/** Returns the name of the exported project. */
export const displayName = (): string => rootComp().comp.name || "Du an";

/**
 * Reads the whole project and prepares its export to After Effects: the project's data, the media files, and the
 * script that imports them. Writes no files.
 */
export async function buildPackage(options: AEBuildOptions = {}): Promise<AEBuildResult> {
  Engine.pause();
  const build = new Build(options);
  const projectName = displayName();
  const comps = await readComps(build);
  finishSwitches(build, comps);
  finishMattes(build);
  await finishPuppets(build);
  build.progress(SCRIPT_STARTS_AT, "Đang tạo script...");
  return result(build, {
    version: App.version,
    projectName,
    folderName: projectName,
    root: rootComp().id,
    media: build.package.media,
    comps: [...comps, ...build.extras],
    warnings: build.warnings,
  });
}
