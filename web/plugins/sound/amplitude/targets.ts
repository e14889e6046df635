import type { LinkTarget } from "../amplitude-api";

/**
 * Properties of a layer that the loudness of a sound can change. `apply` multiplies scale and opacity by a
 * percentage, and adds to position and rotation, so that several sounds can change the same property.
 */
export const LINK_PROPS: Readonly<Record<string, LinkTarget>> = {
  scale: {
    label: "Tỉ lệ đều (%)",
    def: [100, 130],
    changes: "scale",
    apply({ scale }, v) {
      scale[0] *= v / 100;
      scale[1] *= v / 100;
    },
  },
  scaleY: {
    label: "Tỉ lệ dọc Y (%) - mở miệng",
    def: [100, 170],
    changes: "scale",
    apply({ scale }, v) {
      scale[1] *= v / 100;
    },
  },
  scaleX: {
    label: "Tỉ lệ ngang X (%)",
    def: [100, 130],
    changes: "scale",
    apply({ scale }, v) {
      scale[0] *= v / 100;
    },
  },
  opacity: {
    label: "Độ mờ (%)",
    def: [0, 100],
    changes: "opacity",
    apply(state, v) {
      state.opacity *= v / 100;
    },
  },
  posY: {
    label: "Vị trí Y (px, âm = lên)",
    def: [0, -40],
    changes: "pos",
    apply({ pos }, v) {
      pos[1] += v;
    },
  },
  posX: {
    label: "Vị trí X (px)",
    def: [0, 40],
    changes: "pos",
    apply({ pos }, v) {
      pos[0] += v;
    },
  },
  rotation: {
    label: "Xoay (độ)",
    def: [0, 15],
    changes: "rot",
    apply(state, v) {
      state.rot += v;
    },
  },
};
