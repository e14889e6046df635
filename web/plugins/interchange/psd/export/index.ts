import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { FrameStep } from "../../../../engine/frame-step/api";
import type { PsdExportApi } from "../../psd-api";
import { psdLibrary } from "../library";
import { build } from "./build";
import { dialog } from "./dialog";

const TYPE = "image/vnd.adobe.photoshop";
/** Time for the page to show that something is going on. */
const MOMENT = 20;

export const exporting = {
  build,
  dialog,

  async toBlob(options) {
    const { writePsd } = await psdLibrary();
    await new Promise((resolve) => setTimeout(resolve, MOMENT));
    await FrameStep.settle();
    const { psd, report } = build(options);
    const bytes = writePsd(psd, { generateThumbnail: false, noBackground: true });
    const suffix = options?.mode === "flat" ? "-gop" : "";
    const filename = `${util.safeName(App.project.comp.name)}${suffix}.psd`;
    return { blob: new Blob([bytes], { type: TYPE }), filename, report };
  },
} satisfies PsdExportApi;
