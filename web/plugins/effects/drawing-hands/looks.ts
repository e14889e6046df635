/**
 * The properties in which the built-in pictures of a hand with a pen differ. A whole hand is about 300 units high.
 */
export interface HandLook {
  label: string;
  skin: Skin;
  /**
   * Colours of the sleeve from light to dark. `seam` is the colour of its outline, and `button` the colour of its
   * button.
   */
  sleeve: [light: string, middle: string, dark: string];
  seam: string;
  button?: string;
  pen: Pen;
}

export interface Skin {
  light: string;
  middle: string;
  dark: string;
  line: string;
  nail: string;
}

export interface Pen {
  width: number;
  /** Distance from the tip to the end of the pen's body. */
  length: number;
  nib: { length: number; width: number; colors: [light: string, dark: string] };
  /** The cap at the end of the pen. `taper` is the width of the cap's end as a fraction of the pen's width. */
  cap: { length: number; taper: number; colors: [light: string, dark: string] };
  line: string;
  body: [middle: string, light: string, dark: string];
  /** Colours of the pen's rubber grip. Missing if the pen has none. */
  grip?: [light: string, dark: string];
  /** Whether the pen has a metal clip for fastening it to a pocket. */
  clip?: boolean;
  /** Colour of the pen's writing tip. */
  lead?: string;
}

const FAIR: Skin = {
  light: "#fde2cc",
  middle: "#f1c19c",
  dark: "#d19672",
  line: "#9a5f42",
  nail: "#fbe3dc",
};
const BROWN: Skin = {
  light: "#e7b48b",
  middle: "#c98d62",
  dark: "#9c623e",
  line: "#5e3520",
  nail: "#eccab4",
};
const DARK: Skin = {
  light: "#c48a62",
  middle: "#9c6440",
  dark: "#6e4026",
  line: "#3d2214",
  nail: "#d8ad94",
};

export const LOOKS: Record<string, HandLook> = {
  "but-bi": {
    label: "Tay cầm bút bi (da sáng, áo sơ mi)",
    skin: FAIR,
    sleeve: ["#f4f7fb", "#dde5f0", "#b9c6d8"],
    seam: "#7d8aa0",
    button: "#c9d2df",
    pen: {
      width: 15,
      length: 236,
      nib: { length: 34, width: 2, colors: ["#f0f0f0", "#8d8d8d"] },
      cap: { length: 16, taper: 0.7, colors: ["#2b62c4", "#123676"] },
      line: "#173a7a",
      body: ["#5b93ee", "#9cc2ff", "#1f4fa8"],
      grip: ["#3a3f4a", "#16181d"],
      clip: true,
      lead: "#222",
    },
  },
  "but-long": {
    label: "Tay cầm bút lông dạ (da nâu, áo len sẫm)",
    skin: BROWN,
    sleeve: ["#4a5568", "#3a4354", "#232a36"],
    seam: "#151a22",
    pen: {
      width: 22,
      length: 222,
      nib: { length: 30, width: 8, colors: ["#2b2b2b", "#050505"] },
      cap: { length: 26, taper: 0.85, colors: ["#2a2c31", "#0a0a0c"] },
      line: "#0c0c0e",
      body: ["#3a3d44", "#5c616b", "#121316"],
    },
  },
  "but-chi": {
    label: "Tay cầm bút chì (da ngăm, áo kẻ caro)",
    skin: DARK,
    sleeve: ["#c0504a", "#a63e39", "#7a2a27"],
    seam: "#4e1a18",
    pen: {
      width: 17,
      length: 226,
      nib: { length: 38, width: 1.5, colors: ["#f3d7ad", "#c99b62"] },
      cap: { length: 20, taper: 0.8, colors: ["#f39aaa", "#c25d70"] },
      line: "#7a5410",
      body: ["#f7c843", "#ffe58a", "#c9921c"],
      lead: "#3a3a3a",
    },
  },
};
