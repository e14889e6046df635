/** Drawn hands that hold a pen. */
import "./api";
