import { App } from "../../core/app";

/** One entry to write. Of several contents the first of blob, bytes, text counts; none is an empty entry. */
export interface ZipItem {
  name: string;
  blob?: Blob | null;
  bytes?: Uint8Array<ArrayBuffer> | null;
  text?: string | null;
  /** The checksum, where it is known or nobody will look at it: the content is then not read. */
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
  /** Refers to the contents where they lie; nothing was copied. */
  blob: Blob;
  entries: ZipEntryInfo[];
}

export interface ZipBuildOptions {
  onProgress?(fraction: number, name: string): void;
}

export interface ZipEntryRecord {
  name: string;
  /** 0: stored without compression, the only one that can be opened. */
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
  /** The entry's range of the source; no bytes are read. */
  blob(name: string, type?: string): Blob;
  bytes(name: string): Promise<Uint8Array<ArrayBuffer>>;
  text(name: string): Promise<string>;
  /** Reads the whole entry; false when it is not what was once written. */
  intact(name: string): Promise<boolean>;
}

export interface ZipApi {
  /** Fails with the reason when contents of these sizes don't fit into an archive. */
  check(contents: readonly { name: string; size: number }[]): void;
  build(items: readonly ZipItem[], options?: ZipBuildOptions): Promise<ZipBuildResult>;
  /** Of a damaged archive it gives what is whole. */
  read(source: Blob): Promise<ZipReader>;
  /** CRC-32 of the bytes, continued from that of the bytes before them. */
  crcUpdate(crc: number, bytes: Uint8Array): number;
}

declare module "../../core/app" {
  interface Namespaces {
    Zip: ZipApi;
  }
}

/** Archives without compression; implemented by the files of `engine/zip/`. */
export const Zip = {} as ZipApi;
App.Zip = Zip;
