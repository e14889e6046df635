/** The exporters, in load order. */
import "./video";
import "./sound";
import "./recorder";
import "./png";
