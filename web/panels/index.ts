/** Loads all panels. The order matters. */
import "./viewer";
import "./timeline";
import "./tools";
import "./properties";
import "./project";
