/** Writes samples as 16-bit integers from byte `at` on, one every `step` bytes. */
export function writePcm(view: DataView, at: number, step: number, sound: Float32Array): void {
  for (let i = 0; i < sound.length; i++) {
    const sample = Math.max(-1, Math.min(1, sound[i]));
    view.setInt16(at + i * step, sample * (sample < 0 ? 32_768 : 32_767), true);
  }
}
