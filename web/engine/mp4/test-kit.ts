/** The bytes of an MP4 file or of one of its boxes. The functions of this module build boxes for tests. */
export type Bytes = Uint8Array<ArrayBuffer>;
export type Part = Bytes | number[];

export const ascii = (text: string): number[] => [...text].map((c) => c.charCodeAt(0));
export const u32 = (n: number): number[] => [(n >>> 24) & 255, (n >>> 16) & 255, (n >>> 8) & 255, n & 255];
export const join = (...parts: Part[]): Bytes => new Uint8Array(parts.flatMap((part) => [...part]));

export const box = (type: string, ...body: Part[]): Bytes => {
  const content = join(...body);
  return join(u32(content.length + 8), ascii(type), content);
};

export const longBox = (type: string, ...body: Part[]): Bytes => {
  const content = join(...body);
  return join(u32(1), ascii(type), u32(0), u32(content.length + 16), content);
};
