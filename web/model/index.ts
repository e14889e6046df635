/** The document: one import for each part of it, in load order. */
import "./document";
import "./refs";
import "./anim";
import "./project";
import "./inplace";
import "./tracks";
import "./history";
