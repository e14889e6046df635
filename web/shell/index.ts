/** Loads the parts of the window around the panels in the right order. */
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
