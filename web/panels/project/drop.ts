import { App } from "../../core/app";
import { DRAGGED_ITEM, Media } from "../../engine/media/api";
import { Project } from "../../model/project/api";
import { dropKinds } from "../api";

/**
 * Lets media and compositions be dragged out of the project panel. Dropped on the picture, they start at the
 * playhead.
 */
dropKinds.add({
  id: "media",
  order: 10,
  type: DRAGGED_ITEM,
  shape: () => Media.dragItem(App.state.dragMedia ?? "") ?? null,
  drop(id, { place }) {
    // A drag from another window carries an id of that window's project, which means nothing here.
    const own = App.state.dragMedia === id;
    App.state.dragMedia = null;
    const item = own && Media.dragItem(id);
    if (!item) return;
    if (place) place([item]);
    else Project.addMedia(item, App.state.time);
  },
});
