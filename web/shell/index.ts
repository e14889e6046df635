/** The window around the panels: one import for each part, in load order. */
import "./keyboard";
import "./commands";
import "./keyboard/editor";
import "./help";
import "./comp-dialog";
