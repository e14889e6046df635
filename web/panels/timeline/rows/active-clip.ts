import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import type { Row } from "../../../model/tracks/api";

/** Returns the clip that the row's header shows: a selected one, else the one under the playhead, else the first. */
export function activeClip(row: Row, selected: ReadonlySet<string> = new Set(App.state.selection)): Layer {
  const { time } = App.state;
  const { clips } = row;
  return (
    clips.find((clip) => selected.has(clip.id)) ??
    clips.find((clip) => clip.start - 1e-6 <= time && time < clip.start + clip.dur) ??
    clips[0]!
  );
}
