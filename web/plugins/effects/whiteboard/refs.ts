import { refs } from "../../../model/refs";

refs.add({
  id: "whiteboard",
  aside: true,
  visit({ wb }, ref) {
    if (wb?.hl?.id) wb.hl.id = ref("layer", wb.hl.id) ?? undefined;
    if (wb?.ch?.media) wb.ch.media = ref("media", wb.ch.media) ?? undefined;
  },
});
