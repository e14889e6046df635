/** Loads all parts of the document model. The order matters. */
import "./document";
import "./refs";
import "./anim";
import "./project";
import "./inplace";
import "./tracks";
import "./history";
