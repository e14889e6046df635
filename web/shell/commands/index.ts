/** The editor's own commands and menus. They are registered first, so lists of commands begin with them. */
import "./file";
import "./edit";
import "./layer";
import "./play";
import "./menus";
