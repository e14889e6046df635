/** Loads all layer types, in the order in which menus list them. */
import "./video";
import "./image";
import "./audio";
import "./text";
import "./text-names";
import "./drawing";
import "./solid";
import "./comp";
import "./null";
