/** The panels, in load order. */
import "./viewer";
import "./tools";
