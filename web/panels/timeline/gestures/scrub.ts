/*
 * Seeks at the press and on every pointer move, so a click without movement also places the
 * playhead.
 */
import { App } from "../../../core/app";
import { Engine } from "../../../engine/playback/api";
import { type DragEnding, followPointer } from "../../../ui/drag";
import { Gestures } from "../api";

/** Moves the playhead with the pointer. */
Gestures.startScrub = (tl, press) => {
  if (press.button !== 0) return;
  const seek = (event: PointerEvent) => Engine.seek(tl.api.xToTime(event.clientX));
  // Read before the first seek, so that cancelling can return to this time.
  const { time } = App.state;
  const end = (how: DragEnding) => {
    if (how === "cancel") Engine.seek(time);
  };
  press.preventDefault();
  followPointer(tl.scroll, press, { move: seek, end });
  seek(press);
};
