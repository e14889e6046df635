/** Loads the tools in the right order. */
import "./select";
import "./rotate";
import "./anchor";
import "./hand";
import "./text";
import "./brush";
