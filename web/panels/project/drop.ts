import { App } from "../../core/app";
import { DRAGGED_ITEM, Media } from "../../engine/media/api";
import { Project } from "../../model/project/api";
import { dropKinds } from "../api";

/** Media and compositions of the project. On the picture they come to the playhead. */
dropKinds.add({
  id: "media",
  order: 10,
  type: DRAGGED_ITEM,
  shape: () => Media.dragItem(App.state.dragMedia ?? "") ?? null,
  drop(id, { place }) {
    // From another window's project the id names a stranger.
    const own = App.state.dragMedia === id;
    App.state.dragMedia = null;
    const item = own && Media.dragItem(id);
    if (!item) return;
    if (place) place([item]);
    else Project.addMedia(item, App.state.time);
  },
});
