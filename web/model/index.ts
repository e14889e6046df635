/** Loads all parts of the document model. Some parts need the ones above them, so the order matters. */
import "./document";
import "./refs";
import "./anim";
import "./project";
import "./inplace";
import "./tracks";
import "./history";
