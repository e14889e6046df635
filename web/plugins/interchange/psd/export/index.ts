/*
 * Runs the PSD export as an asynchronous job around the plan from `build.ts`. It loads the
 * library, waits for the frame to settle, plans the document, draws its pictures one by one and
 * encodes the result.
 */
import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { FrameStep } from "../../../../engine/frame-step/api";
import { CompletePictures } from "../../../../engine/frame-step/complete";
import type { PsdExportApi } from "../../psd-api";
import { psdLibrary } from "../library";
import { build, plan } from "./build";
import { dialog } from "./dialog";

const TYPE = "image/vnd.adobe.photoshop";
/** Lets the page update its progress bar and react to clicks on "Hủy". */
const letPageUpdate = () => new Promise((resolve) => setTimeout(resolve, 20));

export const exporting = {
  build,
  dialog,

  async toBlob(options, { signal, step } = {}) {
    const { writePsd } = await psdLibrary();
    await letPageUpdate();
    const pictures = new CompletePictures(signal);
    pictures.late = await FrameStep.settle(signal, undefined, pictures.noteLate);
    // Planning comes after the waiting, because it reads the project and the playhead at this
    // moment. The steps then fill in pictures on the nodes of `psd`, so all of them must run
    // before `writePsd`.
    const { psd, report, steps } = plan(options);
    for (const [i, draw] of steps.entries()) {
      signal?.throwIfAborted();
      await pictures.draw(draw);
      // With four steps the bar shows 0.25, 0.5, 0.75 and 1, so it is already full while the file
      // is encoded.
      step?.((i + 1) / steps.length);
      await letPageUpdate();
    }
    const bytes = writePsd(psd, { generateThumbnail: false, noBackground: true });
    const suffix = options?.mode === "flat" ? "-gop" : "";
    const filename = `${util.safeName(App.project.comp.name)}${suffix}.psd`;
    return { blob: new Blob([bytes], { type: TYPE }), filename, report, losses: pictures.losses };
  },
} satisfies PsdExportApi;
