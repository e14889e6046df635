import { Engine } from "../../../engine/playback/api";
import { Gestures } from "../api";
import { followPointer } from "./follow";

/** The playhead follows the pointer from the press on. */
Gestures.startScrub = (tl, press) => {
  if (press.button !== 0) return;
  const seek = (event: PointerEvent) => Engine.seek(tl.api.xToTime(event.clientX));
  const end = () => {
    tl.scrubs = false;
  };
  press.preventDefault();
  followPointer(tl.scroll, press, { begins: () => true, move: seek, end });
  tl.scrubs = true;
  seek(press);
};
