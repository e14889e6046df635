/** The letters without their marks, as people type them in a hurry: "Đầu" is "Dau". */
export const withoutAccents = (text: string): string =>
  text.normalize("NFD").replace(/\p{M}/gu, "").replaceAll("đ", "d").replaceAll("Đ", "D");
