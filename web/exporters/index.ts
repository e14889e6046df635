/** Loads the exporters in the right order. */
import "./video";
import "./sound";
import "./recorder";
import "./png";
