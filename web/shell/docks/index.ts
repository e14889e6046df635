/** The dock area with its tabbed panels, in load order. */
import "./docks.css";
import "./members";
import "./workspaces";
