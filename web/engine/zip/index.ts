import { Zip, type ZipApi } from "../zip-api";
import { build } from "./build";
import { crcUpdate } from "./crc";
import { read } from "./read";

Object.assign(Zip, { build, read, crcUpdate } satisfies ZipApi);
