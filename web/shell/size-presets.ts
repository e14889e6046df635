export interface SizePreset {
  width: number;
  height: number;
  label: string;
}

/** Common sizes of compositions, offered in the composition settings and in the Composition menu. */
export const SIZE_PRESETS: readonly SizePreset[] = [
  { width: 1920, height: 1080, label: "Full HD 1920×1080 (ngang, YouTube)" },
  { width: 1080, height: 1920, label: "Dọc 1080×1920 (TikTok/Reels/Shorts)" },
  { width: 1280, height: 720, label: "HD 1280×720" },
  { width: 720, height: 1280, label: "Dọc HD 720×1280" },
  { width: 1080, height: 1080, label: "Vuông 1080×1080" },
  { width: 1080, height: 1350, label: "Instagram 1080×1350 (4:5)" },
  { width: 3840, height: 2160, label: "4K 3840×2160" },
];
