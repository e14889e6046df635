import { App } from "../../core/app";

/**
 * An entry to write to a ZIP file. The content comes from one of the fields `blob`, `bytes` and `text`; the first one
 * that is set is used. If none is set, the entry is empty.
 */
export interface ZipItem {
  name: string;
  blob?: Blob | null;
  bytes?: Uint8Array<ArrayBuffer> | null;
  text?: string | null;
  /**
   * CRC-32 checksum of the content, if it is already known. Otherwise the content must be read once more to compute
   * it.
   */
  crc?: number;
}

export interface ZipEntryInfo {
  name: string;
  /** Position of the first content byte in the archive. */
  offset: number;
  size: number;
  crc: number;
}

export interface ZipBuildResult {
  /** The finished archive. It refers to the contents without copying them. */
  blob: Blob;
  entries: ZipEntryInfo[];
}

export interface ZipBuildOptions {
  onProgress?(fraction: number, name: string): void;
}

export interface ZipEntryRecord {
  name: string;
  /** Compression method. Only 0, which means uncompressed, can be opened. */
  method: number;
  crc: number;
  size: number;
  headerOffset: number;
  offset: number;
}

export interface ZipReader {
  entries: Map<string, ZipEntryRecord>;
  names: string[];
  has(name: string): boolean;
  /** Returns the entry's part of the archive, without reading any bytes. */
  blob(name: string, type?: string): Blob;
  bytes(name: string): Promise<Uint8Array<ArrayBuffer>>;
  text(name: string): Promise<string>;
  /** Reads the whole entry. Resolves to false if the content doesn't match its checksum. */
  intact(name: string): Promise<boolean>;
}

export interface ZipApi {
  /** Throws an error with the reason if contents of these sizes don't fit into an archive. */
  check(contents: readonly { name: string; size: number }[]): void;
  build(items: readonly ZipItem[], options?: ZipBuildOptions): Promise<ZipBuildResult>;
  /** Opens an archive. If the archive is damaged, only its complete entries are available. */
  read(source: Blob): Promise<ZipReader>;
  /** Returns the CRC-32 of the bytes. `crc` is the checksum of all bytes before them, or 0 at the start. */
  crcUpdate(crc: number, bytes: Uint8Array): number;
}

declare module "../../core/app" {
  interface Namespaces {
    Zip: ZipApi;
  }
}

/** ZIP archives without compression. The files of `engine/zip/` add the functions. */
export const Zip = {} as ZipApi;
App.Zip = Zip;
