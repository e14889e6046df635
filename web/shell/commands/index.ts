/** The editor's own commands and menus. They come first, so that lists of commands begin with them. */
import "./file";
import "./edit";
import "./layer";
import "./play";
import "./menus";
