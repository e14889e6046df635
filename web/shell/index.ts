/** Loads the program's window: keyboard, menus, panels and dialogs. The order matters. */
import "./keyboard";
import "./docks";
import "./build";
import "./start";
import "./files";
import "./export";
import "./commands";
import "./workspace-menu";
import "./keyboard/editor";
import "./help";
import "./comp-dialog";
