import "../../model";
import "../../engine";
import "../../layers";
import "..";
import counterUrl from "../../../tests/media/counter.mp4?url";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";

const { Engine, Project } = App;

/** Media id of a video whose pictures are numbered. The clips of the test films show this video. */
let mediaId = "";

export async function importCounter(): Promise<void> {
  const file = new File([await (await fetch(counterUrl)).blob()], "đếm.mp4", { type: "video/mp4" });
  mediaId ||= (await App.Media.importFiles([file]))[0].id;
}

/** Opens a composition of `frames` frames, as small as the pictures of the numbered video. */
export function open(frames: number, fields: object = {}): void {
  const comp = {
    ...defaultComp(),
    id: "C1",
    width: 160,
    height: 32,
    fps: 30,
    duration: frames / 30,
    ...fields,
  };
  App.project.replace([{ comp, layers: [] }], "C1");
  Engine.start();
  App.emit("comp:changed");
}

export function clip(fields: Partial<Layer> = {}): Layer {
  return Object.assign(Project.addLayer("video", { mediaId, select: false }), { start: 0 }, fields);
}

export const run = (signal: AbortSignal | null = null, onProgress = (_: number, __?: string) => {}) => {
  const { comp } = App.project;
  return App.reg.exporters.get("video")!.run({ comp, options: { noAudio: true }, onProgress, signal });
};
