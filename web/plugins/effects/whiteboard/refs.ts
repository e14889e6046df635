import { refs } from "../../../model/refs";

declare module "../../../core/records" {
  interface Layer {
    /** The layer is drawn by a hand; the hand is a layer (`hl`) or a picture (`ch`). */
    wb?: { hl?: { id?: string }; ch?: { media?: string } };
  }
}

refs.add({
  id: "whiteboard",
  visit({ wb }, ref) {
    if (wb?.hl?.id) wb.hl.id = ref("layer", wb.hl.id) ?? undefined;
    if (wb?.ch?.media) wb.ch.media = ref("media", wb.ch.media) ?? undefined;
  },
});
