/** The tools, in load order. */
import "./select";
import "./rotate";
import "./anchor";
import "./hand";
import "./text";
import "./brush";
