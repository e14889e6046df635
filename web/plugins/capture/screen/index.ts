/** Screenshots and recordings of a screen, a window or a region, brought into the project. */
import type { CaptureMode } from "../../../../main/bridge-types";
import { commands } from "../../../core/registry";
import { type RecordApi, Recorder } from "../screen-api";
import { bar } from "./bar";
import { cropping } from "./crop";
import { dialogs } from "./dialogs";
import { finishing } from "./finish";
import { flow } from "./flow";
import { folders } from "./folder";
import "./lost";
import { types } from "./mime";
import { pumping } from "./pump";
import { recording } from "./recording";
import { regions } from "./region";
import { sourcePicker } from "./source-picker";
import { support } from "./support";
import { transcoding } from "./transcode";

const members: Omit<RecordApi, keyof typeof recording> = {
  ...support,
  ...flow,
  ...dialogs,
  ...regions,
  ...cropping,
  ...pumping,
  ...types,
  ...bar,
  ...finishing,
  ...folders,
  ...transcoding,
  ...sourcePicker,
};
Object.assign(Recorder, members);
// With what is under way as it is when it is asked for.
Object.defineProperties(Recorder, Object.getOwnPropertyDescriptors(recording));

function command(mode: CaptureMode, label: string, icon: string, order: number, place: number): void {
  commands.add({
    id: mode === "shot" ? "record.shot" : "record.screen",
    label,
    category: "Tệp",
    icon,
    order,
    menu: ["file", place],
    // Where nothing can be captured, the menu tells why.
    toolbar: Recorder.available() ? "main" : undefined,
    run: () => Recorder.open(mode),
  });
}

command("record", "Quay màn hình...", "record", 14, 42);
command("shot", "Chụp màn hình", "camera", 15, 43);
Recorder.bindNativePicker();
