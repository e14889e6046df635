import { App } from "../../../core/app";
import { pickKeys, selectedKinds } from "../../../shell/commands/targets";
import { MotionBlocks, type MotionBlocksApi } from "../motion-blocks-api";

/**
 * Tells panels to update after another motion was selected on the timeline. Panels only listen to the event for
 * selected layers, so this event is sent although the selected layers stay the same.
 */
const announceSelection = () => App.emit("selection:changed", { ids: [...App.state.selection] });

export const selection = {
  selected() {
    const { selBlock } = App.state;
    const found = MotionBlocks.find(selBlock?.id);
    return found ? { ...found, lid: selBlock!.lid } : null;
  },

  select(id, layerId = null) {
    pickKeys([]);
    App.state.selBlock = id ? { id, lid: layerId } : null;
    const { selection } = App.state;
    if (layerId && App.getLayer(layerId) && (selection.length !== 1 || selection[0] !== layerId))
      App.setSelection([layerId]);
    else announceSelection();
  },

  clear() {
    if (!App.state.selBlock) return false;
    MotionBlocks.select(null);
    return true;
  },

  deleteSelected() {
    const found = MotionBlocks.selected();
    if (!found || App.state.selectedKeys.length) return false;
    App.edit(`Xóa động tác "${found.blk.name}"`, () => MotionBlocks.remove(found.blk.id));
    announceSelection();
    return true;
  },
} satisfies Partial<MotionBlocksApi>;

selectedKinds.add({
  id: "motion-block",
  order: 35,
  name: "khối động tác",
  has: () => MotionBlocks.selected() !== null,
  leave() {
    if (!App.state.selBlock) return;
    App.state.selBlock = null;
    announceSelection();
  },
  delete: () => MotionBlocks.deleteSelected(),
});
App.on("selection:changed", ({ ids }) => {
  const { selBlock } = App.state;
  if (selBlock?.lid && !ids.includes(selBlock.lid)) App.state.selBlock = null;
});
