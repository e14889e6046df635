/** Loads the parts of the dock area, which holds the tabbed panels, in the right order. */
import "./docks.css";
import "./members";
import "./workspaces";
