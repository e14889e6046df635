import { Zip, type ZipApi } from "./api";
import { build, check } from "./build";
import { crcUpdate } from "./crc";
import { read } from "./read";

Object.assign(Zip, { build, check, read, crcUpdate } satisfies ZipApi);
