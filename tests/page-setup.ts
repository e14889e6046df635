/** Every page test starts with the kernel in place, as every module of the program does. */
import "../web/core/util";
import "../web/core/env";
