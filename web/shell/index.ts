/** The window around the panels: one import for each part, in load order. */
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
