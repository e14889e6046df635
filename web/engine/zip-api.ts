export interface ZipItem {
  name: string;
  data: Blob | string | Uint8Array;
}

export interface ZipEntry {
  name: string;
  offset: number;
  size: number;
}

export interface ZipBuildResult {
  blob: Blob;
  entries: ZipEntry[];
}

export interface ZipReader {
  has(name: string): boolean;
  /** The entry's range of the source; no bytes are read. */
  blob(name: string, type?: string): Blob;
  bytes(name: string): Promise<Uint8Array>;
  text(name: string): Promise<string>;
}
