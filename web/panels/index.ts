/** The panels, in load order. */
import "./viewer";
import "./timeline";
import "./tools";
import "./properties";
import "./project";
