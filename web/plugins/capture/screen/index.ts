/** Takes screenshots and records a screen, window or region, and imports the result into the project. */
import type { CaptureMode } from "../../../../main/bridge-types";
import { commands } from "../../../core/registry";
import { Engine } from "../../../engine/playback/api";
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
// Copy the property descriptors, because some members of `recording` are getters. `Object.assign` would copy only
// their present values.
Object.defineProperties(Recorder, Object.getOwnPropertyDescriptors(recording));

Engine.isRecorded = () => Boolean(Recorder.current?.opts.sys);

function command(mode: CaptureMode, label: string, icon: string, order: number, place: number): void {
  commands.add({
    id: mode === "shot" ? "record.shot" : "record.screen",
    label,
    category: "Tệp",
    icon,
    order,
    menu: ["file", place],
    // If this device can't capture the screen, only the menu entry remains, which explains why.
    toolbar: Recorder.available() ? "main" : undefined,
    run: () => Recorder.open(mode),
  });
}

command("record", "Quay màn hình...", "record", 14, 42);
command("shot", "Chụp màn hình", "camera", 15, 43);
Recorder.bindNativePicker();
